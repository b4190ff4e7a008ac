// Keeps a copy of each connection's tabs in the data folder, one file a connection. Every write is answered
// with whether it is on disk, and one that fails leaves the copy before it.

import { createHash } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../../shared/errors/error-text'
import { TabCopy } from '../../shared/recovery/tab-copy'
import { writeFileAtomicAsync } from '../files/write-file-atomic'

export class TabCopies {
  readonly #folder: string
  #lastWrite: Promise<unknown> = Promise.resolve()

  constructor(
    dataFolder: string,
    private readonly log: (message: string) => void,
  ) {
    this.#folder = join(dataFolder, 'tabs')
  }

  /** Resolves to whether the copy is on disk. Writes follow one another, so that the last one stays. */
  keep(copy: TabCopy): Promise<boolean> {
    const written = this.#lastWrite.then(() => this.#write(copy))
    this.#lastWrite = written
    return written
  }

  async readAll(): Promise<TabCopy[]> {
    await this.settled()
    const names = await readdir(this.#folder).catch((): string[] => [])
    const copies = await Promise.all(names.map((name) => this.#read(join(this.#folder, name))))
    return copies.filter((copy) => copy !== undefined)
  }

  /** Resolves when every copy so far is on disk, or has failed. */
  async settled(): Promise<void> {
    await this.#lastWrite
  }

  async #write(copy: TabCopy): Promise<boolean> {
    const key = createHash('sha256').update(copy.connectionId).digest('hex').slice(0, 32)
    const file = join(this.#folder, `${key}.json`)
    try {
      if (copy.strip === null) await rm(file, { force: true })
      else await writeFileAtomicAsync(file, JSON.stringify(copy), { durable: true })
      return true
    } catch (error) {
      this.log(`could not keep a copy of the tabs: ${errorText(error)}`)
      return false
    }
  }

  async #read(file: string): Promise<TabCopy | undefined> {
    try {
      if (file.endsWith('.json')) return TabCopy.parse(JSON.parse(await readFile(file, 'utf8')))
      await rm(file, { force: true }) // what a crash during a write left
    } catch (error) {
      this.log(`could not read a copy of the tabs: ${errorText(error)}`)
    }
    return undefined
  }
}
