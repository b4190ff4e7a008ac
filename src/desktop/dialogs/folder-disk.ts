// What the file dialogs ask of a folder, as it runs in the file process. Failures are told in words for the user.

import { mkdirSync, statSync, type Dirent, type Stats } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, dirname, join, sep } from 'node:path'
import type { FolderEntry, FolderListing, FoundPath } from '../../shared/shell/ui-messages'
import { askEach } from '../files/ask-each'
import { stillWorking } from '../files/still-working'
import { reasonOf } from './disk-failure'

const MOST_COMPLETIONS = 40

export async function listFolder(folder: string, home: string): Promise<FolderListing> {
  const listed = await readEntries(folder)
  return {
    path: folder,
    shownPath: shownPath(folder, home),
    ...(dirname(folder) !== folder && { parent: dirname(folder) }),
    entries: await describeAll(folder, listed),
  }
}

async function readEntries(folder: string): Promise<Dirent[]> {
  try {
    return await readdir(folder, { withFileTypes: true })
  } catch (cause) {
    const shown = basename(folder) || folder
    throw new Error(`The folder ${shown} cannot be opened: ${reasonOf(cause)}.`, { cause })
  }
}

/** Without links that lead nowhere, and without what is neither file nor folder. */
async function describeAll(folder: string, listed: readonly Dirent[]): Promise<FolderEntry[]> {
  const paths = listed.map(({ name }) => join(folder, name))
  // Files lie where their folder does, which has just answered; folders and links may lead to another drive.
  const found = new Map<string, Stats | undefined>()
  const elsewhere = paths.filter((path, index) => {
    if (!listed[index]!.isFile()) return true
    stillWorking()
    found.set(path, statSync(path, { throwIfNoEntry: false }))
    return false
  })
  const led = await askEach(elsewhere, (path) => stat(path).catch(() => undefined))
  for (const [path, stats] of led) found.set(path, stats)
  return listed.flatMap((entry, index): FolderEntry[] => {
    const path = paths[index]!
    const stats = found.get(path)
    const about = { name: entry.name, path, hidden: entry.name.startsWith('.') }
    if (stats?.isDirectory() || stats?.isFile()) {
      const kind = stats.isDirectory() ? 'folder' : 'file'
      return [{ ...about, kind, size: stats.size, changedAt: stats.mtimeMs }]
    }
    // A share that doesn't answer is mounted here, and may answer again when the user goes there.
    return found.has(path) ? [] : [{ ...about, kind: 'folder', size: 0, changedAt: 0 }]
  })
}

function shownPath(folder: string, home: string): string {
  const inHome = folder === home || folder.startsWith(home + sep)
  const path = inHome ? `~${folder.slice(home.length)}` : folder
  return path.endsWith(sep) ? path : path + sep
}

export async function findPath(path: string): Promise<FoundPath> {
  const found = await stat(path).catch(() => undefined)
  const parent = dirname(path)
  return {
    kind: found ? (found.isDirectory() ? 'folder' : 'file') : 'missing',
    path,
    name: basename(path),
    parent,
    parentExists: found !== undefined || (await stat(parent).catch(() => undefined)) !== undefined,
  }
}

/** The names in the folder that begin so. Those of folders end with a separator. */
export async function namesLike(
  folder: string,
  begun: string,
  foldersOnly: boolean,
): Promise<string[]> {
  const listed = await readEntries(folder).catch(() => [])
  const matching = listed.filter(({ name }) => continues(name, begun))
  const sorted = (await describeAll(folder, matching))
    .filter((entry) => entry.kind === 'folder' || !foldersOnly)
    .sort((a, b) => b.kind.localeCompare(a.kind) || a.name.localeCompare(b.name))
  return sorted
    .slice(0, MOST_COMPLETIONS)
    .map(({ kind, name }) => (kind === 'folder' ? name + sep : name))
}

/** Hidden names only for those who type the dot. */
function continues(name: string, begun: string): boolean {
  if (name.startsWith('.') && !begun.startsWith('.')) return false
  return name.toLowerCase().startsWith(begun.toLowerCase())
}

export function createFolder(path: string): void {
  try {
    mkdirSync(path)
  } catch (cause) {
    throw new Error(`The folder ${basename(path)} was not created: ${reasonOf(cause)}.`, { cause })
  }
}
