// The files that the user has chosen for the page, which may read and write these and no others.
import { randomUUID } from 'node:crypto'
import {
  access,
  chmod,
  constants,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { PickedFile, PickerRequests } from '../../shared/bridge/page-hooks'
import type { PageRequests, ShellDialogs } from '../desktop-shell'
import { reasonOf } from './disk-failure'

const ALL_FILES = { name: 'All files', extensions: ['*'] }

export function servePickedFiles(
  requests: Pick<PageRequests, 'handle'>,
  dialogs: Pick<ShellDialogs, 'chooseOpen' | 'chooseSave'>,
): void {
  const paths = new Map<number, string>()

  const remember = (path: string): PickedFile => {
    const id = paths.size
    paths.set(id, path)
    return { id, name: basename(path) }
  }
  const pathOf = (id: number): string => {
    const path = paths.get(id)
    if (path === undefined) throw new Error('Choose the file again.')
    return path
  }

  const answers: PickerRequests = {
    'shell:pickFiles': async ({ several, filters }) => {
      const chosen = await dialogs.chooseOpen({
        title: several ? 'Open files' : 'Open file',
        kind: several ? 'files' : 'file',
        filters: [...filters, ALL_FILES],
      })
      return chosen.map(remember)
    },
    'shell:pickPlace': async ({ suggestedName, filters }) => {
      const suggestedPath = basename(suggestedName)
      const path = await dialogs.chooseSave({ suggestedPath, filters: [...filters, ALL_FILES] })
      return path === undefined ? undefined : remember(path)
    },
    'shell:readPicked': (id) => read(pathOf(id)),
    'shell:writePicked': (id, bytes) => write(pathOf(id), bytes),
  }
  for (const [channel, answer] of Object.entries(answers)) {
    const answerArgs = answer as (...args: unknown[]) => unknown
    requests.handle(channel, (_sender, ...args) => answerArgs(...args))
  }
}

async function read(path: string): Promise<{ bytes: Uint8Array; changedAt: number }> {
  try {
    const [bytes, { mtimeMs }] = await Promise.all([readFile(path), stat(path)])
    return { bytes, changedAt: mtimeMs }
  } catch (cause) {
    throw new Error(`${basename(path)} cannot be read: ${reasonOf(cause)}.`, { cause })
  }
}

async function write(path: string, bytes: Uint8Array): Promise<void> {
  try {
    const target = await realpath(path).catch(() => path) // a link goes on leading to its file
    const before = await stat(target).catch(() => undefined)
    if (before) await access(target, constants.W_OK) // a read-only file could be replaced all the same
    await replace(target, bytes, before?.mode)
  } catch (cause) {
    throw new Error(`${basename(path)} cannot be written: ${reasonOf(cause)}.`, { cause })
  }
}

/** The file holds all of the new text or all of the old one, whatever happens meanwhile. */
async function replace(path: string, bytes: Uint8Array, mode: number | undefined): Promise<void> {
  const partial = join(dirname(path), `.ketrel-${randomUUID()}.tmp`)
  try {
    await writeFile(partial, bytes, { flag: 'wx', flush: true })
    if (mode !== undefined) await chmod(partial, mode)
    await rename(partial, path)
  } catch (error) {
    await rm(partial, { force: true })
    throw error
  }
}
