// The files that the user has chosen for the page, which may read and write these and no others.
import { basename } from 'node:path'
import type { PickedFile, PickerRequests } from '../../shared/bridge/page-hooks'
import type { PageRequests, ShellDialogs } from '../desktop-shell'
import { files } from '../files/in-file-process'
import { reasonOf } from './disk-failure'

/**
 * Comes after the page's own filters in both dialogs, so a file of another type can still be
 * chosen.
 */
const ALL_FILES = { name: 'All files', extensions: ['*'] }

/** Returns a function that adds a file which the user chose elsewhere. */
export function servePickedFiles(
  requests: Pick<PageRequests, 'handle'>,
  dialogs: Pick<ShellDialogs, 'chooseOpen' | 'chooseSave'>,
): (path: string) => PickedFile {
  // Lives as long as the handlers do, and nothing is taken out of it. The page holds ids and
  // names, while the full paths stay on this side.
  const paths = new Map<number, string>()

  const remember = (path: string): PickedFile => {
    // The size serves as the next id because no entry is ever deleted: the first file gets 0, the
    // second 1. A path that is chosen twice gets two ids.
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
      // The page may suggest a name but not a folder: `/etc/new.sql` becomes `new.sql`.
      const suggestedPath = basename(suggestedName)
      const path = await dialogs.chooseSave({ suggestedPath, filters: [...filters, ALL_FILES] })
      return path === undefined ? undefined : remember(path)
    },
    'shell:readPicked': (id) => read(pathOf(id)),
    'shell:writePicked': (id, bytes) => write(pathOf(id), bytes),
  }
  for (const [channel, answer] of Object.entries(answers)) {
    // `Object.entries` loses which arguments belong to which channel, hence the cast. The sender
    // is left out before the answer is called.
    const answerArgs = answer as (...args: unknown[]) => unknown
    requests.handle(channel, (_sender, ...args) => answerArgs(...args))
  }
  return remember
}

async function read(path: string): Promise<{ bytes: Uint8Array; changedAt: number }> {
  try {
    // The time is asked for before the bytes. If the file changes in between, the time is too old
    // rather than too new, so a later comparison notices the change instead of missing it.
    const { changedAt } = await files.stat(path)
    return { bytes: await files.readFile(path), changedAt }
  } catch (cause) {
    throw new Error(`${basename(path)} cannot be read: ${reasonOf(cause)}.`, { cause })
  }
}

async function write(path: string, bytes: Uint8Array): Promise<void> {
  try {
    await files.replaceFile(path, bytes)
  } catch (cause) {
    // The message names the file without its folder; the whole error goes along as the cause.
    throw new Error(`${basename(path)} cannot be written: ${reasonOf(cause)}.`, { cause })
  }
}
