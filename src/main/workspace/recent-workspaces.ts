// The workspace folders that the user opened lately. Only they can be opened again without asking.

import { basename } from 'node:path'
import { isRecord } from '../../shared/is-record'
import type { RecentWorkspace } from '../../shared/workspace/workspace-files'
import { writeFileAtomic } from '../files/write-file-atomic'
import { logger } from '../log/logger'
import { jsonFile, readTextFile } from './text-file'

const MOST_RECENTS = 8

export class RecentWorkspaces {
  constructor(private readonly file: string) {}

  /** Newest first. */
  list(): RecentWorkspace[] {
    const file = readTextFile(this.file)
    if (file.state !== 'read') return []
    try {
      // A file holding just `null` parses, but taking `recents` from it throws, so it ends in the
      // same empty list as broken JSON.
      const { recents } = JSON.parse(file.text) as { recents?: unknown }
      if (!Array.isArray(recents)) return []
      // Broken entries go before the cut, so they don't use up any of the eight places.
      return recents.filter(isRecent).slice(0, MOST_RECENTS)
    } catch {
      return []
    }
  }

  has(path: string): boolean {
    return this.list().some((recent) => recent.path === path)
  }

  add(path: string): RecentWorkspace[] {
    // Dropping the same path first moves a known folder to the front instead of listing it twice.
    // With eight other folders stored, the last one falls off. Paths must match exactly.
    const others = this.list().filter((recent) => recent.path !== path)
    return this.#save([{ path, name: basename(path) }, ...others].slice(0, MOST_RECENTS))
  }

  remove(path: string): RecentWorkspace[] {
    return this.#save(this.list().filter((recent) => recent.path !== path))
  }

  #save(recents: RecentWorkspace[]): RecentWorkspace[] {
    try {
      writeFileAtomic(this.file, jsonFile({ version: 1, recents }))
    } catch (error) {
      logger.warn('[ketrel] the recent workspaces could not be kept:', error)
    }
    // After a failed write the caller still gets the new list, while the next `list()` reads
    // whatever the file holds.
    return recents
  }
}

function isRecent(entry: unknown): entry is RecentWorkspace {
  return isRecord(entry) && typeof entry.path === 'string' && typeof entry.name === 'string'
}
