// Reads what ClickHouse answers, batch by batch as it arrives.

import { isUtf8 } from 'node:buffer'
import type { Readable } from 'node:stream'
import { isNestedClickhouseType } from '../../shared/exports/clickhouse-literal'
import type { ColumnMeta, Row } from '../../shared/results/query-result'
import type { ExportBatch } from '../driver'
import { bytesAsText, rowReader } from './cells'
import { errorInOutput } from './errors'

/** Column names, their types, and then the rows: each a JSON list on a line of its own. */
export const FORMAT = 'JSONCompactEachRowWithNamesAndTypes'

const ERROR_MARK = '__exception__\r\n'
const LINE_FEED = 0x0a
const ERROR_START = /^Code: \d+\. DB::/

interface Response {
  readonly stream: Readable
  readonly tag?: string | string[] | undefined // stands behind the mark of an error; old servers have none
}

interface Lines {
  readonly lines: string[]
  readonly areBytes: boolean // some are no text: each character stands for a byte
}

export async function* readTable(
  response: Response,
  writesFailuresAsRows: boolean,
  bytesApart = false,
): AsyncGenerator<ExportBatch> {
  let names: string[] | undefined
  let columns: ColumnMeta[] | undefined
  let read = rowReader([])
  let onlyTexts = true
  const likeBytes = new Set<number>() // columns with texts such as \x00ff
  let lastText: unknown // set when the last row may be an error: in a single column of texts, only its place tells
  for await (const { lines, areBytes } of linesOf(response)) {
    const rows: Row[] = []
    onlyTexts &&= !areBytes
    for (const [index, line] of lines.entries()) {
      const row = read(line, areBytes)
      if (!row) throw await errorInOutput(lines.slice(index).join('\n'))
      if (!names) names = row.map(String)
      else if (!columns) {
        const types = row.map(String)
        read = rowReader(types, { bytesApart })
        columns = types.map((type, at) => ({
          name: names![at]!,
          dataTypeID: 0,
          dataTypeName: type,
        }))
      } else {
        const isFailure =
          writesFailuresAsRows && row.length === 1 && ERROR_START.test(String(row[0]))
        if (isFailure && !isOneText(columns)) throw await errorInOutput(String(row[0]))
        lastText = isFailure ? row[0] : undefined
        rows.push(row)
      }
    }
    if (lines.some((line) => line.includes('\\\\x'))) {
      for (const row of rows) {
        for (const [at, cell] of row.entries()) if (/\\x/.test(String(cell))) likeBytes.add(at)
      }
    }
    if (columns) yield { columns: columns.map(marked), rows }
  }
  if (lastText !== undefined) throw await errorInOutput(String(lastText))

  /** While no bytes have come, what looks like them is a text; for good where bytes come apart. */
  function marked(column: ColumnMeta, at: number): ColumnMeta {
    const isMarked = bytesApart
      ? !isNestedClickhouseType(column.dataTypeName)
      : onlyTexts && likeBytes.has(at)
    return isMarked ? { ...column, onlyTexts: true } : column
  }
}

/** For a statement that names a format of its own: every line is a row. */
export async function* readText(response: Response): AsyncGenerator<ExportBatch> {
  const columns = [{ name: 'result', dataTypeID: 0, dataTypeName: 'String', rowFields: [] }]
  for await (const { lines, areBytes } of linesOf(response)) {
    yield { columns, rows: lines.map((line) => [areBytes ? bytesAsText(line) : line]) }
  }
}

/** A statement that returns no rows has ended when its answer has, and may still fail until then. */
export async function readToEnd(response: Response): Promise<void> {
  for await (const { lines } of linesOf(response)) {
    const error = lines.findIndex((line) => /^(\[")?Code: \d+\. DB::/.test(line))
    if (error >= 0) throw await errorInOutput(lines.slice(error).join('\n'))
  }
}

function isOneText(columns: ColumnMeta[]): boolean {
  return columns.length === 1 && /String|Enum/.test(columns[0]!.dataTypeName)
}

/** Fails with the server's own words when it has written an error behind the lines. */
async function* linesOf({ stream, tag }: Response): AsyncGenerator<Lines> {
  const mark = tag ? `${ERROR_MARK}${String(tag)}\r\n` : ERROR_MARK
  let begun: Uint8Array[] = [] // of the line, or of the error, that has not ended yet
  let isError = false
  try {
    for await (const chunk of chunksOf(stream)) {
      begun.push(chunk)
      if (isError || !chunk.includes(LINE_FEED)) continue
      const bytes = Buffer.concat(begun)
      const error = bytes.indexOf(mark)
      isError = error === 0 || (error > 0 && bytes[error - 1] === LINE_FEED)
      const end = isError ? error : endOfLines(bytes)
      yield toLines(bytes.subarray(0, end))
      begun = [bytes.subarray(end)]
    }
  } catch (error) {
    if (!isError) throw error
  }
  const rest = Buffer.concat(begun)
  if (isError) throw await errorInOutput(rest.subarray(mark.length).toString())
  yield toLines(rest)
}

/** The server ends the connection behind an error, and Node then keeps back what has arrived before. */
async function* chunksOf(stream: Readable): AsyncGenerator<Uint8Array> {
  try {
    for await (const chunk of stream) yield chunk as Uint8Array
  } catch (error) {
    const rest = stream.read() as Uint8Array | null
    if (rest) yield rest
    throw error
  }
}

/**
 * Returns where the complete lines end. An error's mark at the very end is left for the next chunk, which
 * tells whether its tag follows.
 */
function endOfLines(bytes: Buffer): number {
  const end = bytes.lastIndexOf(LINE_FEED) + 1
  const last = end - ERROR_MARK.length
  return last >= 0 && bytes.toString('latin1', last, end) === ERROR_MARK ? last : end
}

function toLines(bytes: Buffer): Lines {
  const areBytes = !isUtf8(bytes)
  const lines = bytes.toString(areBytes ? 'latin1' : 'utf8').split('\n')
  return { lines: lines.filter((line) => line.trim() !== ''), areBytes }
}
