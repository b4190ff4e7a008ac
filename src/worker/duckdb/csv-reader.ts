// How does DuckDB read a CSV file so that no row and no digit is lost? Left to itself it takes over what it guesses
// from the first rows: rows that begin with # vanish, and what does not fit a guessed type is rounded. So we look at
// the first rows ourselves, and DuckDB only separates the cells. Each is read as its column's type if it fits, and
// is an error if not.

import type { DuckDBConnection } from '@duckdb/node-api'
import { stat } from 'node:fs/promises'
import { COMPRESSED } from '../../shared/data-files/data-file-kind'
import { singleQuoted } from '../../shared/engines/text-literals'
import { errorText } from '../../shared/errors/error-text'
import {
  csvLayout,
  withPlainQuotes,
  type CsvLayout,
  type Quoting,
} from '../../shared/imports/csv-layout'
import { CsvParser, type CsvCell } from '../../shared/imports/csv-parser'
import { detectHeader } from '../../shared/imports/detect-csv'
import { dotsMayGroup } from '../../shared/imports/grouped-numbers'
import { columnNames } from './column-names'
import { endsWithinQuotes } from './ends-within-quotes'
import type { Misfit } from './misfit'
import { textHead } from './text-head'
import { rowsOf, SAMPLE_CELLS, SAMPLE_ROWS, typedTable } from './typed-table'

const HEAD_BYTES = 1_024 * 1_024
/** A file of this size is read once from end to end, so that none of its rows is a surprise later. */
const CHECKED_BYTES = 64 * 1_024 * 1_024
const COMPRESSION = 8
const PIECE_LENGTH = 256 * 1_024
/** Each of DuckDB's threads reads a buffer of its own. With its usual size, only two would read a file of 60 MB. */
const BUFFER_BYTES = 4_000_000

/** The ways to separate cells, the usual one first. The first that reads the file without fault is taken. */
const WAYS: readonly Way[] = [
  { quote: '"', escape: '"' },
  { quote: '"', escape: '"', isPadded: true },
  { quote: '"', escape: '"', isPadded: true }, // once more, with the widest row that the last one found
  { quote: '"', escape: '\\' },
  { quote: '"', escape: '\\', isPadded: true },
  { quote: '"', escape: '"', isPadded: true, isLenient: true },
  { quote: '', escape: '' },
  { quote: '', escape: '', isPadded: true },
]

interface Way extends Quoting {
  readonly isPadded?: boolean // shorter rows get NULLs
  readonly isLenient?: boolean // lines may end in several ways
}

export interface CsvFile {
  readonly path: string
  readonly view: string
  readonly delimiter?: string | undefined // undefined to detect it
  readonly misfits: readonly Misfit[] // that queries have met
  readonly signal?: AbortSignal | undefined // gives up
}

export interface CsvReader {
  readonly sql: string // to be written after FROM
  readonly linesAbove: number // the table, which are left out
}

/**
 * Undefined for a file without rows. One whose cells cannot be separated gets a reader that fails with the line
 * where that is so: the other files of a session open all the same.
 */
export async function csvReader(
  connection: DuckDBConnection,
  file: CsvFile,
): Promise<CsvReader | undefined> {
  const head = await textHead(file.path, HEAD_BYTES)
  const { size } = await stat(file.path)
  const isSmall = size * (COMPRESSED.test(file.path) ? COMPRESSION : 1) <= CHECKED_BYTES
  let widest = 0
  let asTexts: CsvReader | undefined
  for (const way of WAYS) {
    const layout = csvLayout(head, way, file.delimiter)
    if (!layout) return undefined
    const { linesAbove } = layout
    const separated = { ...layout, ...way, width: Math.max(layout.width, widest) }
    try {
      if (way.isLenient && !isSmall) continue
      if (way.isPadded && isSmall) await assertNothingIsDropped(connection, file, separated)
      else if (way.isPadded && way.quote && (await endsWithinQuotes(file.path, layout.delimiter))) {
        throw new Error('Rows after a quote that is never closed would be lost.')
      }
      return await readerFor(connection, file, separated, isSmall)
    } catch (error) {
      file.signal?.throwIfAborted()
      if (/not utf-8 encoded/.test(errorText(error))) throw error
      widest = Math.max(widest, cellsFound(error))
      asTexts ??= { sql: `(${cells(file.path, separated, false)})`, linesAbove }
    }
  }
  return asTexts
}

/** How many cells the row has that DuckDB complains about; 0 for another complaint. */
function cellsFound(error: unknown): number {
  return Number(/Expected Number of Columns: \d+ Found: (\d+)/.exec(errorText(error))?.[1] ?? 0)
}

/**
 * When DuckDB fills up short rows it drops a quote that is never closed, and when it is lenient also what stands
 * between a closing quote and the next cell. So it has to find as much text as our own parser.
 */
async function assertNothingIsDropped(
  connection: DuckDBConnection,
  { path, signal }: CsvFile,
  layout: Separated,
): Promise<void> {
  const { text, isWhole } = await textHead(path, CHECKED_BYTES)
  if (!isWhole) return // it was compressed more than others are
  const { delimiter, quote } = layout
  const parser = new CsvParser({ delimiter, quote, nullString: '' })
  let [count, length] = [0, 0]
  const add = (rows: readonly (readonly CsvCell[])[]) => {
    for (const [at, row] of rows.entries()) {
      if (parser.rowLines[at]! <= layout.linesAbove) continue
      count++
      length += Buffer.byteLength(row.join(''))
    }
  }
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = text.indexOf('\n', start + PIECE_LENGTH) + 1 || text.length
    add(parser.push(withPlainQuotes(text.slice(start, end), layout)))
    await new Promise((resolve) => setImmediate(resolve)) // the worker goes on answering
    signal?.throwIfAborted()
  }
  add(parser.end())
  const lengths = Array.from({ length: layout.width }, (_, at) => `coalesce(strlen(c${at}), 0)`)
  const counts = `SELECT count(*)::DOUBLE, sum(${lengths.join(' + ')})::DOUBLE`
  const [read] = await rowsOf(connection, `${counts} ${cells(path, layout, false)}`)
  if (String(read) !== String([count, length])) throw new Error('Some of the text would be lost.')
}

type Separated = CsvLayout & Way

/** Returns the table with its types. Fails where DuckDB cannot separate the cells like this. */
async function readerFor(
  connection: DuckDBConnection,
  { path, view, misfits }: CsvFile,
  layout: Separated,
  isSmall: boolean,
): Promise<CsvReader> {
  const rowCount = Math.min(SAMPLE_ROWS, Math.ceil(SAMPLE_CELLS / layout.width))
  const texts = Array.from({ length: layout.width }, (_, at) => `c${at}`)
  const from = cells(path, layout, false)
  const sample = await rowsOf(connection, `SELECT ${texts.join(', ')} ${from} LIMIT ${rowCount}`)
  const textOf = (row: readonly CsvCell[] = []) => row.map((cell) => cell?.trim()).join('')
  if (layout.linesAbove > 0 && textOf(sample[0]) !== textOf(layout.first)) {
    // DuckDB counts the lines above otherwise, and might leave out too many.
    return readerFor(connection, { path, view, misfits }, { ...layout, linesAbove: 0 }, isSmall)
  }
  const isQuoted = (cell: CsvCell) => /^".*"$/s.test(cell ?? '')
  if (layout.quote === '' && sample.some((row) => row.some(isQuoted))) {
    throw new Error('The file has quotes, but one of them is misplaced.')
  }
  const hasHeader = detectHeader(sample)
  const names = columnNames(hasHeader ? sample[0]! : [], layout.width)
  const rows = hasHeader ? sample.slice(1) : sample

  const sql = await typedTable(connection, {
    view,
    misfits,
    names,
    rows,
    from: cells(path, layout, hasHeader),
    cells: texts,
    checkedRows: isSmall ? undefined : rowCount,
    dotsMayGroup: dotsMayGroup(rows, layout.delimiter),
  })
  return { sql, linesAbove: layout.linesAbove }
}

/** All cells as texts. An empty text in quotes is one, and no NULL. */
function cells(
  path: string,
  { delimiter, quote, escape, linesAbove, width, isPadded, isLenient }: Separated,
  hasHeader: boolean,
): string {
  const columns = Array.from({ length: width }, (_, at) => `c${at}: 'VARCHAR'`).join(', ')
  const options = [
    `delim = ${singleQuoted(delimiter)}, quote = ${singleQuoted(quote)}`,
    `escape = ${singleQuoted(escape)}, comment = '', skip = ${linesAbove}, header = ${hasHeader}`,
    `allow_quoted_nulls = false, buffer_size = ${BUFFER_BYTES}`,
    // DuckDB cannot do this on several threads.
    ...(isPadded ? ['null_padding = true, parallel = false'] : []),
    ...(isLenient ? ['strict_mode = false'] : []),
    `columns = {${columns}}`,
  ]
  return `FROM read_csv(${singleQuoted(path)}, auto_detect = false, ${options.join(', ')})`
}
