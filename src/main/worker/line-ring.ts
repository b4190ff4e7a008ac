// The newest lines of the worker's output, kept in memory for support bundles.

const LONGEST_UNFINISHED_LINE = 8_192

export class LineRing {
  #lines: string[] = []
  #unfinished = ''

  constructor(private readonly capacity: number) {}

  push(text: string, prefix = ''): void {
    const pieces = (this.#unfinished + text).split(/\r?\n/)
    this.#unfinished = pieces.pop() ?? ''
    for (const line of pieces) this.#lines.push(prefix + line)
    if (this.#unfinished.length > LONGEST_UNFINISHED_LINE) {
      this.#lines.push(`${prefix}${this.#unfinished.slice(0, LONGEST_UNFINISHED_LINE)}…`)
      this.#unfinished = ''
    }
    if (this.#lines.length > this.capacity) this.#lines = this.#lines.slice(-this.capacity)
  }

  text(): string {
    return [...this.#lines, ...(this.#unfinished ? [this.#unfinished] : [])].join('\n')
  }
}

export const workerOutput = new LineRing(2_000)
