// The log on disk. Written at once, so that the last lines before a crash are there; one earlier
// file is kept when it has grown too long.

import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'

const MAX_BYTES = 5 * 1_024 * 1_024

export class LogFile {
  #bytes: number

  constructor(private readonly path: string) {
    mkdirSync(dirname(path), { recursive: true })
    this.#bytes = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  }

  write(line: string): void {
    if (this.#bytes > MAX_BYTES) {
      this.#bytes = 0 // first: when another program holds the old file open, this one grows on
      renameSync(this.path, join(dirname(this.path), 'main.old.log'))
    }
    appendFileSync(this.path, line)
    this.#bytes += Buffer.byteLength(line)
  }
}
