// The rows that a file holds for the columns of a table.

import { CsvParser, type CsvCell } from '../../shared/imports/csv-parser'
import { JsonArrayStream } from '../../shared/imports/json-array-stream'
import { jsonCell, parseJsonObject } from '../../shared/imports/json-objects'
import { LineSplitter } from '../../shared/imports/line-splitter'
import type { ImportJobSpec } from '../../shared/jobs/import'
import { errorText } from '../error-text'
import { RowError, sampleOfText } from './row-error'

const MAX_ROW_CHARS = 128 * 1_024 * 1_024

export interface ImportRow {
  readonly row: number // the line on which it begins, or its place among the objects
  readonly cells: CsvCell[]
}

type Columns = ImportJobSpec['columns']

/** Gives the rows of each piece together; they are read while they are gone through. */
export function readRows(
  { format, csv, columns }: ImportJobSpec,
  chunks: AsyncIterable<string>,
): AsyncIterable<Iterable<ImportRow>> {
  const isCsv = format === 'csv' || format === 'tsv'
  if (isCsv && !csv) throw new Error('CSV options are missing')
  if (columns.length === 0) throw new Error('Map at least one column')
  if (isCsv && csv) return csvRows(chunks, new CsvParser(csv), csv.header, columns)
  return jsonRows(chunks, format === 'ndjson' ? new LineSplitter() : new JsonArrayStream(), columns)
}

async function* csvRows(
  chunks: AsyncIterable<string>,
  parser: CsvParser,
  hasHeader: boolean,
  columns: Columns,
): AsyncGenerator<Iterable<ImportRow>> {
  let skipped = hasHeader ? 1 : 0
  function* rowsOf(records: CsvCell[][]): Generator<ImportRow> {
    const lines = parser.rowLines
    for (let at = 0; at < records.length; at++) {
      if (skipped > 0) skipped--
      else yield { row: lines[at]!, cells: csvCells(records[at]!, columns) }
    }
  }
  const assertRowEnds = endlessRowGuard()
  for await (const chunk of chunks) {
    const records = parser.push(chunk)
    assertRowEnds(chunk, records)
    yield rowsOf(records)
  }
  yield rowsOf(parser.end())
}

function csvCells(record: CsvCell[], columns: Columns): CsvCell[] {
  return columns.map(({ source }) => (typeof source === 'number' ? (record[source] ?? null) : null))
}

async function* jsonRows(
  chunks: AsyncIterable<string>,
  reader: LineSplitter | JsonArrayStream,
  columns: Columns,
): AsyncGenerator<Iterable<ImportRow>> {
  let row = 0
  function* rowsOf(texts: readonly string[]): Generator<ImportRow> {
    for (const text of texts) yield { row: ++row, cells: jsonCells(text, row, columns) }
  }
  const refusal = (error: unknown) =>
    new RowError(errorText(error), row + 1, undefined, { cause: error })

  const assertRowEnds = endlessRowGuard()
  for await (const chunk of chunks) {
    let texts: string[]
    try {
      texts = reader.push(chunk)
      assertRowEnds(chunk, texts)
    } catch (error) {
      if (reader instanceof JsonArrayStream) yield rowsOf(reader.completed)
      throw refusal(error)
    }
    yield rowsOf(texts)
  }
  let texts: string[] | void
  try {
    texts = reader.end()
  } catch (error) {
    throw refusal(error)
  }
  if (texts) yield rowsOf(texts)
}

function jsonCells(text: string, row: number, columns: Columns): CsvCell[] {
  let object: Record<string, unknown>
  try {
    object = parseJsonObject(text)
  } catch (error) {
    throw new RowError(errorText(error), row, sampleOfText(text), { cause: error })
  }
  return columns.map(({ source }) => jsonCell(object[source]))
}

/** A quote that is never closed would make one row of the rest of the file, and fill the memory with it. */
function endlessRowGuard(): (chunk: string, completed: readonly unknown[]) => void {
  let chars = 0
  return (chunk, completed) => {
    chars = completed.length > 0 ? 0 : chars + chunk.length
    if (chars <= MAX_ROW_CHARS) return
    throw new Error('A row is longer than 128 MB. A quote or a bracket may not be closed.')
  }
}
