// The rows that a file holds for the columns of a table.

import { CsvParser, type CsvCell } from '../../shared/imports/csv-parser'
import { JsonArrayStream } from '../../shared/imports/json-array-stream'
import { jsonCell, parseJsonObject, type JsonCellKind } from '../../shared/imports/json-objects'
import { LineSplitter } from '../../shared/imports/line-splitter'
import type { ImportJobSpec } from '../../shared/jobs/import'
import { messageWithDetail } from '../message-with-detail'
import { RowError, sampleOfText } from './row-error'

const MAX_ROW_CHARS = 128 * 1_024 * 1_024

export interface ImportRow {
  readonly row: number // the line on which it begins, or its place among the objects
  readonly cells: CsvCell[]
}

type Columns = ImportJobSpec['columns']
/** By the name of a target column, where it takes not just any text. */
export type JsonCellKinds = ReadonlyMap<string, JsonCellKind>

/** Gives the rows of each piece together; they are read while they are gone through. */
export function readRows(
  { format, csv, columns }: ImportJobSpec,
  chunks: AsyncIterable<string>,
  jsonKinds: JsonCellKinds,
): AsyncIterable<Iterable<ImportRow>> {
  const isCsv = format === 'csv' || format === 'tsv'
  if (isCsv && !csv) throw new Error('CSV options are missing')
  if (columns.length === 0) throw new Error('Map at least one column')
  if (isCsv && csv) return csvRows(chunks, new CsvParser(csv), csv.header, columns)
  const reader = format === 'ndjson' ? new LineSplitter() : new JsonArrayStream()
  return jsonRows(chunks, reader, columns, jsonKinds)
}

function csvRows(
  chunks: AsyncIterable<string>,
  parser: CsvParser,
  hasHeader: boolean,
  columns: Columns,
): AsyncIterable<Iterable<ImportRow>> {
  let skipped = hasHeader ? 1 : 0
  function* rowsOf(records: CsvCell[][]): Generator<ImportRow> {
    const lines = parser.rowLines
    for (let at = 0; at < records.length; at++) {
      if (skipped > 0) skipped--
      else yield { row: lines[at]!, cells: csvCells(records[at]!, columns) }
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
  columns: Columns,
  kinds: JsonCellKinds,
): AsyncIterable<Iterable<ImportRow>> {
  let row = 0
  function* rowsOf(texts: string[]): Generator<ImportRow> {
    for (const text of texts) yield { row: ++row, cells: jsonCells(text, row, columns, kinds) }
  }
  return readChunks(chunks, reader, rowsOf, () => row + 1)
}

function jsonCells(text: string, row: number, columns: Columns, kinds: JsonCellKinds): CsvCell[] {
  let object: Record<string, unknown>
  try {
    object = parseJsonObject(text)
  } catch (error) {
    throw new RowError(messageWithDetail(error), row, sampleOfText(text), { cause: error })
  }
  return columns.map(({ source, target }) => jsonCell(object[source], kinds.get(target)))
}

/** Cuts a file that arrives in pieces. */
interface Reader<Item> {
  push(chunk: string): Item[]
  end(): Item[] | void
  readonly completed?: Item[] // of a piece that failed, those before the fault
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
  let last: Item[]
  try {
    last = reader.end() ?? []
  } catch (error) {
    throw refusal(error)
  }
  yield rowsOf(last)
}
