// Notices when other programs change a workspace. An editor or git replaces a file by renaming a new one over
// it, after which a watcher of the file itself would hear nothing more; a folder goes on hearing of both.

import { readdirSync, watch, type FSWatcher } from 'node:fs'
import { join } from 'node:path'
import { WORKSPACE_FOLDER } from './read-workspace'

const QUIET_MS = 250

/** Calls `onChange` once for a burst of changes. Returns the function that ends the watch. */
export function watchWorkspace(root: string, onChange: () => void): () => void {
  let watchers: FSWatcher[] = []
  let timer: NodeJS.Timeout | undefined

  const stop = () => {
    clearTimeout(timer)
    for (const watcher of watchers) watcher.close()
    watchers = []
  }
  const changed = () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      start() // folders may have come and gone
      onChange()
    }, QUIET_MS)
  }
  const add = (folder: string, recursive: boolean, only?: string) => {
    try {
      const watcher = watch(folder, { recursive }, (_event, name) => {
        if (only === undefined || name === only) changed()
      })
      watcher.on('error', () => {}) // as when the folder is deleted
      watchers.push(watcher)
    } catch {
      // The folder is gone, or the system watches no more folders. The workspace can be used all the same.
    }
  }
  const start = () => {
    stop()
    const folder = join(root, WORKSPACE_FOLDER)
    const folders = foldersIn(folder)
    if (folders.length === 0) add(root, false, WORKSPACE_FOLDER)
    else if (process.platform === 'linux') for (const each of folders) add(each, false)
    else add(folder, true)
  }
  start()
  return stop
}

/** Returns the folder and all folders in it; none when it does not exist. */
function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true })
    const inner = entries.filter((entry) => entry.isDirectory())
    return [folder, ...inner.flatMap(({ name }) => foldersIn(join(folder, name)))]
  } catch {
    return []
  }
}
