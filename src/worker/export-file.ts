// Writes an export to the disk batch by batch, so that a result of any size needs little memory. What
// stood under the chosen name stays untouched until everything is written.

import { once } from 'node:events'
import { createWriteStream, type WriteStream } from 'node:fs'
import { rename as renameFile, rm } from 'node:fs/promises'
import { finished } from 'node:stream/promises'
import type { SqlDialect } from '../shared/engines/sql-dialect'
import type { ErrorCode } from '../shared/errors/error-code'
import { errorText } from '../shared/errors/error-text'
import { whenReleased } from '../shared/errors/held-open'
import { createExportStreamer } from '../shared/exports/create-export-streamer'
import type {
  CsvExportOptions,
  ExportFormat,
  ExportProgress,
  InsertRules,
} from '../shared/exports/export-job'
import type { ColumnMeta, Row } from '../shared/results/query-result'
import type { ExportBatch } from './driver'
import { settledWithin } from './settled-within'
import { CancelledWaitError, whileDiskAnswers } from './while-disk-answers'

/**
 * Applies to rows held in memory; the batches of a query keep the size in which the driver sends
 * them. It also sets how often such an export reports and asks about a cancel.
 */
const ROWS_PER_BATCH = 500
const BUFFER_BYTES = 256 * 1_024
/**
 * The longest that a failed export waits for its partial file to go before the caller gets the
 * error.
 */
const TIDY_WITHIN_MS = 1_000

export interface ExportTarget {
  readonly filePath: string
  readonly format: ExportFormat
  readonly targetTable?: string | undefined // named in INSERT statements
  readonly insertRules?: InsertRules | undefined
  readonly csv?: CsvExportOptions | undefined
  readonly dialect: SqlDialect
  /** Asked before every batch, and while the disk takes its time. */
  readonly isCancelled?: () => boolean
  /** Called after every batch. */
  readonly onProgress?: (written: Written) => void
}

export type Written = Omit<ExportProgress, 'jobId'>

export class ExportCancelledError extends Error {
  override readonly name = 'ExportCancelledError'
  /**
   * `satisfies` has the compiler check that the code is a known one, yet keeps its literal type.
   */
  readonly code = 'JOB_CANCELLED' satisfies ErrorCode
  constructor() {
    super('export cancelled')
  }
}

export class ExportFileError extends Error {
  override readonly name = 'ExportFileError'
  constructor(cause: unknown) {
    const reason = errorText(cause)
    super(`Could not write the export file: ${reason}`, { cause })
  }
}

/** Writes rows that are held in memory. */
export function writeExportRows(
  target: ExportTarget,
  columns: ColumnMeta[],
  rows: Row[],
): Promise<Written> {
  return writeExportFile(target, columns, inBatches(columns, rows))
}

/** Writes what a query streams. When the query fails at once, no file is touched. */
export async function writeExportFromQueryStream(
  target: ExportTarget,
  stream: AsyncIterable<ExportBatch>,
): Promise<Written> {
  const batches = stream[Symbol.asyncIterator]()
  try {
    // Fetched before any file is opened, so a refused statement throws here. The columns for the
    // header come with this batch too.
    const first = await batches.next()
    // A stream without a single batch has no columns to name, but still replaces the file.
    if (first.done) return await writeExportFile(target, [], [])
    return await writeExportFile(target, first.value.columns, allOf(first.value, batches))
  } finally {
    // The iterator is driven by hand, so nothing else closes it when writing fails halfway. An
    // error from closing is dropped, as it would hide the one that ended the export.
    await batches.return?.().catch(() => {})
  }
}

async function writeExportFile(
  { filePath, isCancelled, onProgress, format, ...options }: ExportTarget,
  columns: ColumnMeta[],
  batches: AsyncIterable<ExportBatch> | Iterable<ExportBatch>,
): Promise<Written> {
  // Lies in the folder of the final file, so that the rename does not have to cross to another
  // drive. The process id and the time keep simultaneous exports of two processes apart.
  const partialPath = `${filePath}.${process.pid}-${Date.now()}.partial`
  const file = new PartialFile(partialPath, isCancelled)
  let rowCount = 0
  try {
    const streamer = createExportStreamer(format, columns, (text) => file.add(text), options)
    streamer.begin()
    await file.flush()
    for await (const { rows, written } of batches) {
      if (isCancelled?.()) throw new ExportCancelledError()
      // The driver may have formatted the rows already; then their bytes go in as they are, and
      // the streamer sees only the beginning and the end.
      if (written) file.addBytes(written.pieces)
      else streamer.writeRows(rows)
      await file.flush()
      rowCount += written?.rowCount ?? rows.length
      onProgress?.({ rowCount, bytesWritten: file.bytesWritten })
    }
    // May still add text, so it has to come before close(), which flushes for the last time.
    streamer.end()
    await file.close()
    const rename = () => renameFile(partialPath, filePath)
    // Only after the close, so the chosen name never stands for a half-written file. A cancel can
    // still end this wait.
    await file.whileDiskAnswers(whenReleased(rename, process.platform))
    return { rowCount, bytesWritten: file.bytesWritten }
  } catch (error) {
    await file.discard()
    throw error
  }
}

/**
 * Text is encoded into #filling, finished stretches queue in #full, and flush() hands them to the
 * stream in that order. The first #filled bytes of #filling are those not queued yet. bytesWritten
 * counts bytes once they are queued, which is before the disk has them.
 */
class PartialFile {
  bytesWritten = 0
  readonly #stream: WriteStream
  #full: Buffer[] = []
  #filling = Buffer.alloc(0)
  #filled = 0
  #error: ExportFileError | undefined

  constructor(
    private readonly path: string,
    private readonly isCancelled: () => boolean = () => false,
  ) {
    this.#stream = createWriteStream(path)
    // Without a listener, a stream error would be thrown as an uncaught exception. The first error
    // is kept, since later ones tend to follow from it.
    this.#stream.on('error', (error) => (this.#error ??= new ExportFileError(error)))
  }

  /** Encodes each piece at once: joining many into one large text first takes three times as long. */
  add(text: string): void {
    // One UTF-16 unit takes at most three bytes in UTF-8: é takes two, € three, and 😀 four for its
    // two units. So 100,000 units reserve 300,000 bytes, more than BUFFER_BYTES, and get a buffer
    // of that size.
    const mostBytes = text.length * 3
    if (this.#filled + mostBytes > this.#filling.length) {
      this.#finishBuffer()
      // The memory is not zeroed, which does no harm because only the stretch that was written is
      // passed on.
      this.#filling = Buffer.allocUnsafeSlow(Math.max(BUFFER_BYTES, mostBytes))
    }
    this.#filled += this.#filling.write(text, this.#filled)
  }

  addBytes(pieces: readonly Buffer[]): void {
    // Text added earlier must come before these bytes, such as the header before the first rows.
    this.#finishBuffer()
    for (const bytes of pieces) {
      // Queued without a copy, so the caller must not change the pieces afterwards.
      this.#full.push(bytes)
      this.bytesWritten += bytes.length
    }
  }

  /** Resolves when the disk has kept up, so that the rows of a fast query cannot pile up here. */
  async flush(): Promise<void> {
    // Reports an error that came up between two flushes, when nobody was waiting for the stream.
    if (this.#error) throw this.#error
    this.#finishBuffer()
    for (const bytes of this.#full.splice(0)) {
      // write() returns false when the stream's own buffer is full. Waiting for the drain holds up
      // the loop over the batches, and so the query behind it.
      if (!this.#stream.write(bytes)) await this.whileDiskAnswers(once(this.#stream, 'drain'))
    }
  }

  async close(): Promise<void> {
    await this.flush()
    this.#stream.end()
    await this.whileDiskAnswers(finished(this.#stream))
  }

  /** A drive that doesn't answer removes the file when it does again. */
  async discard(): Promise<void> {
    // Listens before the destroy, which makes `finished` reject for a stream that ended early;
    // that is expected here. The removal waits for the close, and `force` accepts that the file
    // was never created.
    const closed = finished(this.#stream).catch(() => {})
    this.#stream.destroy()
    const removed = closed.then(() => rm(this.path, { force: true }))
    await settledWithin(TIDY_WITHIN_MS, removed)
  }

  async whileDiskAnswers(work: Promise<unknown>): Promise<void> {
    try {
      await whileDiskAnswers(work, this.isCancelled)
    } catch (error) {
      if (error instanceof CancelledWaitError) throw new ExportCancelledError()
      // The stream's own error comes first, as it names the cause; a failed rename has none and is
      // wrapped here.
      throw this.#error ?? new ExportFileError(error)
    }
  }

  #finishBuffer(): void {
    if (this.#filled === 0) return
    // Both parts share one block of memory without overlapping: after 1,000 bytes of 262,144, the
    // queue gets those and the next text goes into the other 261,144.
    this.#full.push(this.#filling.subarray(0, this.#filled))
    this.#filling = this.#filling.subarray(this.#filled)
    this.bytesWritten += this.#filled
    this.#filled = 0
  }
}

/**
 * Slices only when asked for the next batch: 1,200 rows begin at 0, 500 and 1,000. No rows give no
 * batch, and the file gets just its beginning and end.
 */
function* inBatches(columns: ColumnMeta[], rows: Row[]): Generator<ExportBatch> {
  for (let start = 0; start < rows.length; start += ROWS_PER_BATCH) {
    yield { columns, rows: rows.slice(start, start + ROWS_PER_BATCH) }
  }
}

async function* allOf(
  first: ExportBatch,
  rest: AsyncIterator<ExportBatch>,
): AsyncGenerator<ExportBatch> {
  // A first batch may bring only the columns; it is skipped so that no progress of zero rows is
  // reported. With finished bytes, `rows` may be empty, so their own count decides too.
  if (first.rows.length > 0 || first.written?.rowCount) yield first
  for (let next = await rest.next(); !next.done; next = await rest.next()) yield next.value
}
