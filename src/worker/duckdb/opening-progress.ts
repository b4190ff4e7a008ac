// How far is the opening of data files? DuckDB says nothing while it looks at a large JSON file, so this counts what
// the process reads. Only Linux tells that; elsewhere the files that are done count.

import { readFileSync, statSync } from 'node:fs'

const REPORT_MS = 500

export type ReportOpening = (percent: number | null) => void // null once it is over

export class OpeningProgress {
  readonly #sizes: readonly number[]
  readonly #timer: NodeJS.Timeout
  #isOver = false
  #begun = 0 // how many files
  #readBefore = 0 // the current one

  constructor(
    paths: readonly string[],
    private readonly report: ReportOpening,
    signal?: AbortSignal,
  ) {
    this.#sizes = paths.map((path) => statSync(path, { throwIfNoEntry: false })?.size ?? 0)
    this.#timer = setInterval(() => report(this.#percent()), REPORT_MS)
    signal?.addEventListener('abort', () => this.end())
  }

  beginNext(): void {
    this.#begun++
    this.#readBefore = bytesRead()
  }

  end(): void {
    if (this.#isOver) return
    this.#isOver = true
    clearInterval(this.#timer)
    this.report(null)
  }

  #percent(): number {
    const sum = (sizes: readonly number[]) => sizes.reduce((total, size) => total + size, 0)
    const current = this.#sizes[this.#begun - 1] ?? 0
    const read = Math.min(current, bytesRead() - this.#readBefore)
    const done = sum(this.#sizes.slice(0, Math.max(0, this.#begun - 1))) + read
    return Math.min(99, Math.floor((100 * done) / Math.max(1, sum(this.#sizes))))
  }
}

function bytesRead(): number {
  try {
    return Number(/rchar: (\d+)/.exec(readFileSync('/proc/self/io', 'utf8'))?.[1] ?? 0)
  } catch {
    return 0
  }
}
