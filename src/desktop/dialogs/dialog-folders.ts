// What the file dialogs ask of the disk: folders and their files, what a typed path means, how it
// could go on.
import { basename, isAbsolute, join, resolve, sep } from 'node:path'
import type {
  FolderListing,
  PathCompletions,
  Place,
  Places,
  ShellUiRequests,
} from '../../shared/shell/ui-messages'
import type { UserFolders } from '../system/user-folders'
import { existing, inFileProcess } from '../files/in-file-process'
import type * as folderDisk from './folder-disk'

/**
 * Ties each request name to its own parameters and reply, so a request added to `ShellUiRequests`
 * without an answer here does not compile.
 */
type Answers = {
  [Name in keyof ShellUiRequests]: (
    params: ShellUiRequests[Name]['params'],
  ) => Promise<ShellUiRequests[Name]['reply']>
}

const disk = inFileProcess<typeof folderDisk>('folders')

/**
 * `recentFolders` is a function so that each request for the places reads the current list.
 */
export function dialogFolders(user: UserFolders, recentFolders: () => string[]): Answers {
  return {
    places: () => findPlaces(user, recentFolders()),
    'list-folder': ({ folder }) => listFolder(resolve(folder), user),
    'find-path': ({ folder, text }) => disk.findPath(fullPath(folder, text, user.home)),
    'complete-path': (params) => completePath(params, user.home),
    'create-folder': ({ folder, name }) => createFolder(folder, name),
  }
}

/** Dialogs begin in the documents folder, which not everybody has. */
async function listFolder(folder: string, user: UserFolders): Promise<FolderListing> {
  try {
    return await disk.listFolder(folder, user.home)
  } catch (error) {
    // Only the documents folder falls back to home. Any other folder passes its error on, and so
    // does a documents folder that is home itself, where a second try would ask the same again.
    if (folder !== user.documents || folder === user.home) throw error
    return disk.listFolder(user.home, user.home)
  }
}

async function findPlaces(user: UserFolders, recent: string[]): Promise<Places> {
  const asked = [user.documents, user.downloads, ...drives(), ...recent]
  // One question covers all candidates, and the lists below are filtered by its answer. Home is
  // not asked about and is always offered.
  const found = new Set(await existing(asked))
  const named: Place[] = [{ kind: 'home', label: 'Home', path: user.home }]
  if (user.documents !== user.home && found.has(user.documents)) {
    named.push({ kind: 'documents', label: 'Documents', path: user.documents })
  }
  if (user.downloads !== user.home && found.has(user.downloads)) {
    named.push({ kind: 'downloads', label: 'Downloads', path: user.downloads })
  }
  const foundOnes = (folders: string[]) => folders.filter((folder) => found.has(folder))
  const places = [...named, ...foundOnes(drives()).map(folderPlace)]
  // A recent folder that is already among the places, such as Documents, is not shown a second
  // time.
  const others = recent.filter((folder) => !places.some(({ path }) => path === folder))
  return { places, recent: foundOnes(others).map(folderPlace) }
}

/** Windows has a root for each drive, and no folder above them to go there by. */
function drives(): string[] {
  if (process.platform !== 'win32') return []
  return [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `${letter}:\\`)
}

function folderPlace(path: string): Place {
  // A root has an empty base name, so `C:\` is labelled with its whole path.
  return { kind: 'folder', label: basename(path) || path, path }
}

function fullPath(folder: string, text: string, home: string): string {
  // `~/Documents` loses its first two characters and is resolved against home; a lone `~` leaves
  // an empty text, which resolves to home. A name such as `~old` is taken as an ordinary relative
  // one.
  if (text === '~' || /^~[\\/]/.test(text)) return resolve(home, text.slice(2))
  return isAbsolute(text) ? resolve(text) : resolve(folder, text)
}

async function completePath(
  { folder, text, foldersOnly }: ShellUiRequests['complete-path']['params'],
  home: string,
): Promise<PathCompletions> {
  // The index just after the last separator, or 0 without one, since a failed search gives -1. For
  // `~/Doc` it is 2: `~/` names the folder to search and `Doc` the beginning to match. The caller
  // keeps the text before `start` and replaces the rest.
  const start = Math.max(text.lastIndexOf('/'), text.lastIndexOf(sep)) + 1
  const inside = start === 0 ? resolve(folder) : fullPath(folder, text.slice(0, start), home)
  return { start, names: await disk.namesLike(inside, text.slice(start), foldersOnly) }
}

async function createFolder(folder: string, name: string): Promise<{ path: string }> {
  const trimmed = name.trim()
  // Tested after trimming, so ` .. ` is refused as well. With separators and dot names ruled out,
  // `join` gives a direct child of `folder`.
  if (trimmed === '' || trimmed === '.' || trimmed === '..' || /[/\\\0]/.test(trimmed)) {
    throw new Error('Type a name without slashes for the new folder.')
  }
  const path = join(folder, trimmed)
  await disk.createFolder(path)
  return { path }
}
