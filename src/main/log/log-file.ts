// The log on disk. Written at once, so that the last lines before a crash are there; one earlier
// file is kept when it has grown too long.

import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { keepForOwner, OWNER_ONLY } from '../files/owner-only'

const MAX_BYTES = 5 * 1_024 * 1_024

export class LogFile {
  #bytes: number

  constructor(private readonly path: string) {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
    for (const file of [path, this.#oldPath]) keepForOwner(file)
    this.#bytes = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  }

  write(line: string): void {
    if (this.#bytes > MAX_BYTES) {
      this.#bytes = 0 // first: when another program holds the old file open, this one grows on
      renameSync(this.path, this.#oldPath)
    }
    appendFileSync(this.path, line, { mode: OWNER_ONLY })
    this.#bytes += Buffer.byteLength(line)
  }

  get #oldPath(): string {
    return join(dirname(this.path), 'main.old.log')
  }
}
