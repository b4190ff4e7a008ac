// Notices when other programs change a workspace, as it runs in a file process of its own. An editor or git
// replaces a file by renaming a new one over it, after which a watcher of the file itself would hear nothing more;
// a folder goes on hearing of both.

import { readdirSync, watch, type FSWatcher } from 'node:fs'
import { join } from 'node:path'
import { stillWorking } from '../../desktop/files/still-working'
import { WORKSPACE_FOLDER } from './read-workspace'

const QUIET_MS = 250

let watchers: FSWatcher[] | undefined
let timer: NodeJS.Timeout | undefined
let isChanged = false
let tell: (() => void) | undefined

/** Resolves after a burst of changes, also of one that came since the last call. */
export async function nextChange(root: string): Promise<void> {
  if (!watchers) watchFolders(root)
  stillWorking(Infinity)
  while (!isChanged) await new Promise<void>((resolve) => (tell = resolve))
  isChanged = false
  watchFolders(root) // folders may have come and gone
}

function changed(): void {
  clearTimeout(timer)
  timer = setTimeout(() => {
    isChanged = true
    tell?.()
  }, QUIET_MS)
}

export function watchFolders(root: string): void {
  for (const watcher of watchers ?? []) watcher.close()
  watchers = []
  const folder = join(root, WORKSPACE_FOLDER)
  const folders = foldersIn(folder)
  if (folders.length === 0) add(root, false, WORKSPACE_FOLDER)
  else if (process.platform === 'linux') for (const each of folders) add(each, false)
  else add(folder, true)
}

function add(folder: string, recursive: boolean, only?: string): void {
  stillWorking()
  try {
    const watcher = watch(folder, { recursive }, (_event, name) => {
      if (only === undefined || name === only) changed()
    })
    watcher.on('error', () => {}) // as when the folder is deleted
    watchers?.push(watcher)
  } catch {
    // The folder is gone, or the system watches no more folders. The workspace can be used all the same.
  }
}

/** Returns the folder and all folders in it; none when it does not exist. */
function foldersIn(folder: string): string[] {
  stillWorking()
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    const inner = entries.filter((entry) => entry.isDirectory())
    return [folder, ...inner.flatMap(({ name }) => foldersIn(join(folder, name)))]
  } catch {
    return []
  }
}
