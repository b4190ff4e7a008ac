// The rows that a file holds for the columns of a table.

import { CsvParser, type CsvCell } from '../../shared/imports/csv-parser'
import type { DateOrder } from '../../shared/imports/iso-dates'
import { JsonArrayStream } from '../../shared/imports/json-array-stream'
import { jsonCell, parseJsonObject, type JsonCellKind } from '../../shared/imports/json-objects'
import { LineSplitter } from '../../shared/imports/line-splitter'
import { NotUtf8Error } from '../../shared/imports/read-utf8'
import { storedCell } from '../../shared/imports/stored-cell'
import { keepsValue } from '../../shared/imports/type-inferrer'
import type { ImportCsvOptions, ImportJobSpec } from '../../shared/imports/import-job'
import { messageWithDetail } from '../message-with-detail'
import { RowError, sampleOfCells, sampleOfText } from './row-error'

const MAX_ROW_CHARS = 128 * 1_024 * 1_024
const MOST_LEFT_OUT = 20 // how many unknown JSON keys are reported; an object may use values as keys

export interface ImportRow {
  readonly row: number // the line on which it begins, or its place among the objects
  readonly cells: CsvCell[]
}

type Columns = ImportJobSpec['columns']
/** What the columns of the table hold, by name. */
export interface TargetKinds {
  readonly types: ReadonlyMap<string, string>
  readonly json: ReadonlyMap<string, JsonCellKind> // those that take more than plain text
  readonly dateOrder: DateOrder // in which the server reads them
}

/**
 * Yields the rows of a file, those of each piece together. They are parsed only while the caller goes
 * through them.
 */
export function readRows(
  { format, csv, columns, fileColumns }: ImportJobSpec,
  chunks: AsyncIterable<string>,
  kinds: TargetKinds,
  leftOut: Set<string>, // gets the JSON keys of which the user does not know
): AsyncIterable<Iterable<ImportRow>> {
  const isCsv = format === 'csv' || format === 'tsv'
  if (isCsv && !csv) throw new Error('CSV options are missing')
  if (columns.length === 0) throw new Error('Map at least one column')
  if (isCsv && csv) {
    const rows = csvRows(chunks, csv, columns, fileColumns?.length)
    return keptAsTheyAre(withStoredCells(rows, columns, kinds), columns)
  }
  const reader = format === 'ndjson' ? new LineSplitter() : new JsonArrayStream()
  const known = fileColumns && new Set(fileColumns)
  const rows = jsonRows(chunks, reader, (text, row) => {
    const object = jsonObject(text, row)
    for (const [key, value] of object) {
      const isLost = known && !known.has(key) && value !== null
      if (isLost && leftOut.size < MOST_LEFT_OUT) leftOut.add(key)
    }
    return columns.map(({ source, target }) =>
      jsonCell(object.get(String(source)), kinds.json.get(target)),
    )
  })
  return keptAsTheyAre(withStoredCells(rows, columns, kinds), columns)
}

/** Fails at a value that the type of its column, chosen by the first rows of the file, would change. */
async function* keptAsTheyAre(
  rowsOfChunks: AsyncIterable<Iterable<ImportRow>>,
  columns: Columns,
): AsyncGenerator<Iterable<ImportRow>> {
  for await (const rows of rowsOfChunks) yield checked(rows)

  function* checked(rows: Iterable<ImportRow>): Generator<ImportRow> {
    for (const row of rows) {
      for (const [at, { target, proposedType }] of columns.entries()) {
        const cell = row.cells[at]
        if (!cell || !proposedType || keepsValue(proposedType, cell)) continue
        const message =
          `By the first rows of the file, the column "${target}" got the type ${proposedType}, which would not ` +
          'keep the value of this row. Choose another type, such as text.'
        throw new RowError(message, row.row, sampleOfCells(row.cells))
      }
      yield row
    }
  }
}

/** Writes the cells as their columns store them, and as the preview has shown them. */
function withStoredCells(
  rowsOfChunks: AsyncIterable<Iterable<ImportRow>>,
  columns: Columns,
  { types, dateOrder }: TargetKinds,
): AsyncIterable<Iterable<ImportRow>> {
  const changes = columns.flatMap(({ target }, at) => {
    const type = types.get(target)
    const stored = type === undefined ? undefined : storedCell(type, dateOrder)
    return stored ? [{ at, stored }] : []
  })
  return changes.length === 0 ? rowsOfChunks : mapped()

  async function* mapped(): AsyncGenerator<Iterable<ImportRow>> {
    for await (const rows of rowsOfChunks) yield changed(rows)
  }

  function* changed(rows: Iterable<ImportRow>): Generator<ImportRow> {
    for (const row of rows) {
      for (const { at, stored } of changes) {
        const cell = row.cells[at]
        if (cell != null) row.cells[at] = stored(cell)
      }
      yield row
    }
  }
}

function csvRows(
  chunks: AsyncIterable<string>,
  csv: ImportCsvOptions,
  columns: Columns,
  width = Infinity,
): AsyncIterable<Iterable<ImportRow>> {
  const parser = new CsvParser(csv)
  const { linesAbove = 0 } = csv
  let skipped = csv.header ? 1 : 0
  function* rowsOf(records: CsvCell[][]): Generator<ImportRow> {
    const lines = parser.rowLines
    for (let at = 0; at < records.length; at++) {
      const record = records[at]!
      const row = lines[at]!
      if (row <= linesAbove) continue
      if (skipped > 0) skipped--
      else if (record.length > width && record.slice(width).some(Boolean)) {
        // Some value holds the delimiter but has no quotes, which moves the values after it.
        const message = `This row has ${record.length} fields, and the file only ${width} columns`
        throw new RowError(message, row, sampleOfCells(record))
      } else yield { row, cells: csvCells(record, columns) }
    }
  }
  return readChunks(chunks, parser, rowsOf, () => parser.rowStartLine)
}

function csvCells(record: CsvCell[], columns: Columns): CsvCell[] {
  return columns.map(({ source }) => (typeof source === 'number' ? (record[source] ?? null) : null))
}

function jsonRows(
  chunks: AsyncIterable<string>,
  reader: Reader<string>,
  cellsOf: (text: string, row: number) => CsvCell[],
): AsyncIterable<Iterable<ImportRow>> {
  let row = 0
  function* rowsOf(texts: string[]): Generator<ImportRow> {
    for (const text of texts) yield { row: ++row, cells: cellsOf(text, row) }
  }
  return readChunks(chunks, reader, rowsOf, () => row + 1)
}

function jsonObject(text: string, row: number): ReadonlyMap<string, unknown> {
  try {
    return parseJsonObject(text)
  } catch (error) {
    throw new RowError(messageWithDetail(error), row, sampleOfText(text), { cause: error })
  }
}

/** Cuts a file that arrives in pieces. */
interface Reader<Item> {
  push(chunk: string): Item[]
  end(): Item[] | void
  readonly completed?: Item[] // what was complete before the fault, after a failed push
}

async function* readChunks<Item>(
  chunks: AsyncIterable<string>,
  reader: Reader<Item>,
  rowsOf: (items: Item[]) => Iterable<ImportRow>,
  unfinishedRow: () => number,
): AsyncGenerator<Iterable<ImportRow>> {
  const refusal = (error: unknown) =>
    new RowError(messageWithDetail(error), unfinishedRow(), undefined, { cause: error })

  let unfinishedChars = 0
  try {
    for await (const chunk of chunks) {
      let items: Item[]
      try {
        items = reader.push(chunk)
        unfinishedChars = items.length > 0 ? 0 : unfinishedChars + chunk.length
        // With a quote that is never closed, the rest of the file is one row, and would fill the memory.
        if (unfinishedChars > MAX_ROW_CHARS) {
          throw new Error('This row is longer than 128 MB. A quote or a bracket may not be closed.')
        }
      } catch (error) {
        yield rowsOf(reader.completed ?? [])
        throw refusal(error)
      }
      yield rowsOf(items)
    }
  } catch (error) {
    throw error instanceof NotUtf8Error ? refusal(error) : error
  }
  let last: Item[]
  try {
    last = reader.end() ?? []
  } catch (error) {
    throw refusal(error)
  }
  yield rowsOf(last)
}
