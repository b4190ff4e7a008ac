// What the file dialogs ask of the disk: folders and their files, what a typed path means, how it
// could go on. Failures are told in words for the user.
import { existsSync, stat as statWithCallback } from 'node:fs'
import { mkdir, readdir } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path'
import { promisify } from 'node:util'
import type {
  FolderEntry,
  FolderListing,
  FoundPath,
  PathCompletions,
  Place,
  Places,
  ShellUiRequests,
} from '../../shared/shell/ui-messages'
import type { UserFolders } from '../system/user-folders'
import { reasonOf } from './disk-failure'

type Answers = {
  [Name in keyof ShellUiRequests]: (
    params: ShellUiRequests[Name]['params'],
  ) => Promise<ShellUiRequests[Name]['reply']>
}

const MOST_COMPLETIONS = 40

// For 50,000 files it takes a fifth of the time of its namesake in `node:fs/promises`.
const stat = promisify(statWithCallback)

export function dialogFolders(user: UserFolders, recentFolders: () => string[]): Answers {
  return {
    places: async () => findPlaces(user, recentFolders()),
    'list-folder': ({ folder }) => listFolder(resolve(folder), user.home),
    'find-path': ({ folder, text }) => findPath(fullPath(folder, text, user.home)),
    'complete-path': (params) => completePath(params, user.home),
    'create-folder': ({ folder, name }) => createFolder(folder, name),
  }
}

function findPlaces(user: UserFolders, recent: string[]): Places {
  const named: Place[] = [{ kind: 'home', label: 'Home', path: user.home }]
  if (user.documents !== user.home) {
    named.push({ kind: 'documents', label: 'Documents', path: user.documents })
  }
  if (user.downloads !== user.home) {
    named.push({ kind: 'downloads', label: 'Downloads', path: user.downloads })
  }
  const places = [...named, ...drives()]
  const others = recent.filter((folder) => !places.some(({ path }) => path === folder))
  return { places, recent: others.filter(existsSync).map(folderPlace) }
}

/** Windows has a root for each drive, and no folder above them to go there by. */
function drives(): Place[] {
  if (process.platform !== 'win32') return []
  const roots = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => `${letter}:\\`)
  return roots.filter(existsSync).map(folderPlace)
}

function folderPlace(path: string): Place {
  return { kind: 'folder', label: basename(path) || path, path }
}

async function listFolder(folder: string, home: string): Promise<FolderListing> {
  const names = await readNames(folder)
  const entries = await Promise.all(names.map((name) => readEntry(folder, name)))
  return {
    path: folder,
    shownPath: shownPath(folder, home),
    ...(dirname(folder) !== folder && { parent: dirname(folder) }),
    entries: entries.filter((entry) => entry !== undefined),
  }
}

async function readNames(folder: string): Promise<string[]> {
  try {
    return await readdir(folder)
  } catch (cause) {
    const shown = basename(folder) || folder
    throw new Error(`The folder ${shown} cannot be opened: ${reasonOf(cause)}.`, { cause })
  }
}

/** Undefined for a link that leads nowhere, and for what is neither file nor folder. */
async function readEntry(folder: string, name: string): Promise<FolderEntry | undefined> {
  const path = join(folder, name)
  const found = await stat(path).catch(() => undefined)
  if (!found?.isFile() && !found?.isDirectory()) return undefined
  return {
    name,
    path,
    kind: found.isDirectory() ? 'folder' : 'file',
    size: found.size,
    changedAt: found.mtimeMs,
    hidden: name.startsWith('.'),
  }
}

function shownPath(folder: string, home: string): string {
  const inHome = folder === home || folder.startsWith(home + sep)
  const path = inHome ? `~${folder.slice(home.length)}` : folder
  return path.endsWith(sep) ? path : path + sep
}

function fullPath(folder: string, text: string, home: string): string {
  if (text === '~' || /^~[\\/]/.test(text)) return resolve(home, text.slice(2))
  return isAbsolute(text) ? resolve(text) : resolve(folder, text)
}

async function findPath(path: string): Promise<FoundPath> {
  const found = await stat(path).catch(() => undefined)
  const parent = dirname(path)
  return {
    kind: found ? (found.isDirectory() ? 'folder' : 'file') : 'missing',
    path,
    name: basename(path),
    parent,
    parentExists: existsSync(parent),
  }
}

async function completePath(
  { folder, text, foldersOnly }: ShellUiRequests['complete-path']['params'],
  home: string,
): Promise<PathCompletions> {
  const start = Math.max(text.lastIndexOf('/'), text.lastIndexOf(sep)) + 1
  const begun = text.slice(start)
  const inside = start === 0 ? resolve(folder) : fullPath(folder, text.slice(0, start), home)
  const names = await readdir(inside).catch(() => [])
  const matching = names.filter((name) => continues(name, begun))
  const entries = await Promise.all(matching.map((name) => readEntry(inside, name)))
  const sorted = entries
    .filter((entry) => entry !== undefined)
    .filter((entry) => entry.kind === 'folder' || !foldersOnly)
    .sort((a, b) => b.kind.localeCompare(a.kind) || a.name.localeCompare(b.name))
  return {
    start,
    names: sorted
      .slice(0, MOST_COMPLETIONS)
      .map(({ kind, name }) => (kind === 'folder' ? name + sep : name)),
  }
}

/** Hidden names only for those who type the dot. */
function continues(name: string, begun: string): boolean {
  if (name.startsWith('.') && !begun.startsWith('.')) return false
  return name.toLowerCase().startsWith(begun.toLowerCase())
}

async function createFolder(folder: string, name: string): Promise<{ path: string }> {
  const trimmed = name.trim()
  if (trimmed === '' || trimmed === '.' || trimmed === '..' || /[/\\\0]/.test(trimmed)) {
    throw new Error('Type a name without slashes for the new folder.')
  }
  const path = join(folder, trimmed)
  try {
    await mkdir(path)
    return { path }
  } catch (cause) {
    throw new Error(`The folder ${trimmed} was not created: ${reasonOf(cause)}.`, { cause })
  }
}
