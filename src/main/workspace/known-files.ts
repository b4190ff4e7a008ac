// What files said when they were last read, so that a change of one among thousands costs the reading of one.
// A file counts as unchanged only while the system notes no write to it. Who saves reads the file itself.

import { statSync } from 'node:fs'
import { stillWorking } from '../../desktop/files/still-working'
import { readTextFile, type TextOnDisk } from './text-file'

/**
 * Some systems note the time of a write in steps of up to two seconds, so a second write
 * within a step would go unseen.
 */
const STEP_MS = 2_000

interface Known<Content> {
  readonly state: string
  readonly content: Content
}

type Unread = Exclude<TextOnDisk, { state: 'read' }>

export class KnownFiles<Content> {
  readonly #parse: (name: string, text: string) => Content
  #known = new Map<string, Known<Content>>()
  #former = new Map<string, Known<Content>>()

  constructor(parse: (name: string, text: string) => Content) {
    this.#parse = parse
  }

  /** Starts a new pass over the folder. Files that the last pass did not meet are forgotten. */
  lookAgain(): void {
    this.#former = this.#known
    this.#known = new Map()
  }

  read(name: string, path: string): { state: 'read'; content: Content } | Unread {
    const state = settledState(path) // before the text, or a write between the two would be missed
    const former = this.#former.get(path)
    if (former && former.state === state) {
      this.#known.set(path, former)
      return { state: 'read', content: former.content }
    }
    const file = readTextFile(path)
    if (file.state !== 'read') return file
    const content = this.#parse(name, file.text)
    if (state !== undefined) this.#known.set(path, { state, content })
    return { state: 'read', content }
  }
}

/**
 * Returns a text that differs after any write, also by a program that sets the old date again. Undefined
 * for a file that was just written.
 */
function settledState(path: string): string | undefined {
  stillWorking()
  try {
    const { dev, ino, size, mode, mtimeNs, ctimeNs, ctimeMs } = statSync(path, { bigint: true })
    if (Date.now() - Number(ctimeMs) <= STEP_MS) return undefined
    return [dev, ino, size, mode, mtimeNs, ctimeNs].join(' ')
  } catch {
    return undefined // reading it says why
  }
}
