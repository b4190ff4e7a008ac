// Reads what ClickHouse answers, batch by batch as it arrives.

import { StringDecoder } from 'node:string_decoder'
import type { ColumnMeta, Row } from '../../shared/results/query-result'
import type { ExportBatch } from '../driver'
import { cellConverter } from './cells'
import { errorInOutput } from './errors'

/** Column names, their types, and then the rows: each a JSON list on a line of its own. */
export const FORMAT = 'JSONCompactEachRowWithNamesAndTypes'

const ERROR_MARK = '__exception__'
const ERROR_TEXT = /^(__exception__|(\[")?Code: \d+\. DB::)/ // some versions write it as one more row

type Response = AsyncIterable<Uint8Array>

export async function* readTable(response: Response): AsyncGenerator<ExportBatch> {
  let names: unknown[] | undefined
  let columns: ColumnMeta[] | undefined
  let converters: ReturnType<typeof cellConverter>[] = []
  for await (const lines of linesOf(response)) {
    const rows: Row[] = []
    for (const [index, line] of lines.entries()) {
      const values = parseList(line)
      if (!values) throw await errorInOutput(lines.slice(index).join('\n'))
      if (!names) names = values
      else if (!columns) {
        const types = values.map(String)
        converters = types.map(cellConverter)
        columns = types.map((dataTypeName, at) => ({
          ...{ name: String(names![at]), dataTypeID: 0, dataTypeName },
        }))
      } else if (isError(values, columns)) {
        throw await errorInOutput(String(values[0]))
      } else {
        rows.push(values.map((value, at) => converters[at]?.(value) ?? value))
      }
    }
    if (columns) yield { columns, rows }
  }
}

/** For a statement that names a format of its own: every line is a row. */
export async function* readText(response: Response): AsyncGenerator<ExportBatch> {
  const columns = [{ name: 'result', dataTypeID: 0, dataTypeName: 'String' }]
  for await (const lines of linesOf(response)) {
    const error = lines.findIndex((line) => line.startsWith(ERROR_MARK))
    if (error >= 0) throw await errorInOutput(lines.slice(error).join('\n'))
    yield { columns, rows: lines.map((line) => [line]) }
  }
}

/** A statement that returns no rows has ended when its answer has, and may still fail until then. */
export async function readToEnd(response: Response): Promise<void> {
  for await (const lines of linesOf(response)) {
    const error = lines.findIndex((line) => ERROR_TEXT.test(line))
    if (error >= 0) throw await errorInOutput(lines.slice(error).join('\n'))
  }
}

async function* linesOf(response: Response): AsyncGenerator<string[]> {
  const decoder = new StringDecoder('utf8')
  const isFilled = (line: string) => line.trim() !== ''
  let rest = ''
  for await (const bytes of response) {
    const lines = (rest + decoder.write(bytes as Buffer)).split('\n')
    rest = lines.pop()!
    // The text of an error has several lines, and nothing comes after it.
    const isComplete = !lines.some((line) => line.startsWith(ERROR_MARK))
    if (isComplete) yield lines.filter(isFilled)
    else rest = [...lines, rest].join('\n')
  }
  yield (rest + decoder.end()).split('\n').filter(isFilled)
}

function parseList(line: string): unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(line)
    return Array.isArray(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** An error that was written as a row shows where the rows of this table look otherwise. */
function isError([text, ...more]: unknown[], columns: ColumnMeta[]): boolean {
  const fits = columns.length === 1 && /String|Enum/.test(columns[0]!.dataTypeName)
  return !fits && more.length === 0 && typeof text === 'string' && ERROR_TEXT.test(text)
}
