// Reports to the user how far an import has come, and ends it when the user cancels.

import type { ImportProgress as ProgressRecord } from '../../shared/imports/import-job'
import type { TextFile } from './text-file'

const PROGRESS_MS = 200

export interface ImportHooks {
  isCancelled(): boolean
  onProgress(progress: Omit<ProgressRecord, 'jobId'>): void
}

export class ImportProgress {
  rowsRead = 0
  rowsImported = 0
  /** Only of a SQL file. */
  statements: number | undefined
  #reportedAt = -Infinity

  constructor(
    private readonly hooks: ImportHooks,
    private readonly file: TextFile,
    private readonly totalBytes: number,
  ) {}

  /** To be called between any two steps: ends the import when the user has cancelled it. */
  step(): void {
    this.throwIfCancelled()
    if (performance.now() - this.#reportedAt >= PROGRESS_MS) this.report()
  }

  throwIfCancelled(): void {
    if (this.hooks.isCancelled()) throw new Error('The import was cancelled.')
  }

  report(): void {
    this.#reportedAt = performance.now()
    const { rowsRead, rowsImported, totalBytes } = this
    const bytesRead = Math.min(this.file.bytesRead, totalBytes)
    this.hooks.onProgress({ rowsRead, rowsImported, bytesRead, totalBytes })
  }
}
