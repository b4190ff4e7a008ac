// The folders that files were last chosen from, newest first, kept between starts.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { shellLog } from '../shell-log'

const MOST = 6

export class RecentFolders {
  /**
   * Undefined until the list is first needed. From then on this copy counts, and the file is not
   * read again.
   */
  #folders: string[] | undefined

  constructor(private readonly dataFolder: () => string) {}

  list(): string[] {
    this.#folders ??= this.#read()
    return this.#folders
  }

  remember(folder: string): void {
    // A known folder moves to the front instead of appearing twice: remembering C when A, B, C are
    // known gives C, A, B. A seventh folder pushes out the oldest.
    const folders = [folder, ...this.list().filter((known) => known !== folder)].slice(0, MOST)
    this.#folders = folders
    try {
      writeFileSync(this.#file, JSON.stringify(folders), { mode: 0o600 })
    } catch (error) {
      // The list in memory is already changed, so the folder still counts until the application
      // ends.
      shellLog.warn('[ketrel] could not remember the folder of a file dialog:', error)
    }
  }

  get #file(): string {
    return join(this.dataFolder(), 'recent-folders.json')
  }

  #read(): string[] {
    try {
      const folders: unknown = JSON.parse(readFileSync(this.#file, 'utf8'))
      // Valid JSON of another shape gives an empty list, and items that are not strings are
      // dropped.
      return Array.isArray(folders) ? folders.filter((item) => typeof item === 'string') : []
    } catch {
      return [] // none were chosen yet
    }
  }
}
