// How do the lines of a ClickHouse result become cells that hold what the server holds? Its numbers may be
// longer than a JavaScript number, and its texts may be bytes in no encoding at all.

import { isUtf8 } from 'node:buffer'
import { isClickhouseDocument, withoutWrappers } from '../../shared/engines/clickhouse-type'
import type { Row } from '../../shared/results/query-result'
import { floatCell } from '../float-cell'

/** Reads one line; undefined for one that is no row. In `areBytes` each character stands for a byte. */
type ReadRow = (line: string, areBytes: boolean) => Row | undefined

/** With `bytesApart`, a cell that is no text stays bytes. */
export function rowReader(types: readonly string[], { bytesApart = false } = {}): ReadRow {
  const converters = types.map(cellConverter)
  const written = types.map(writtenCellReader)
  const needsText = written.some((read) => read !== undefined)
  return (line, areBytes) => {
    const row = parseList(line)
    if (!row) return undefined
    const texts = needsText ? elementTexts(line) : []
    return row.map((value, at) => {
      if (value === null) return null
      if (bytesApart && areBytes && typeof value === 'string') {
        const bytes = bytesOf(value)
        if (!isUtf8(bytes)) return bytes
      }
      const cell = areBytes ? readBytes(value) : value
      const read = written[at]
      if (!read) return converters[at]?.(cell) ?? cell
      const text = areBytes ? bytesOf(texts[at]!) : undefined
      if (text && !isUtf8(text)) return JSON.stringify(cell)
      return read(text?.toString() ?? texts[at]!)
    })
  }
}

function cellConverter(columnType: string): ((value: unknown) => unknown) | undefined {
  const type = withoutWrappers(columnType)
  if (/^U?Int(8|16|32|64|128|256)$/.test(type)) return toInteger
  if (/^B?Float\d+$/.test(type)) return toFloat
  return undefined
}

/**
 * Returns the reader for types whose cells keep the server's own text, since a JavaScript value would
 * differ.
 */
function writtenCellReader(columnType: string): ((json: string) => string) | undefined {
  const type = withoutWrappers(columnType)
  if (isClickhouseDocument(type)) return withPlainSlashes
  const scale = /^Decimal\(\d+, (\d+)\)$/.exec(type)?.[1]
  return scale === undefined ? undefined : (json) => toDecimal(json, Number(scale))
}

/** Converts to a number only what a JavaScript number holds exactly; the rest stays text. */
function toInteger(value: unknown): unknown {
  if (typeof value === 'string' && /^-?\d{1,15}$/.test(value)) return Number(value)
  return typeof value === 'number' && !Number.isSafeInteger(value) ? String(value) : value
}

function toFloat(value: unknown): unknown {
  if (typeof value === 'number') return floatCell(value)
  return typeof value === 'string' ? (notFinite[value] ?? floatCell(Number(value))) : value
}

const notFinite: Record<string, number> = { inf: Infinity, '-inf': -Infinity }

/** With all digits of its type: 12.30 and not 12.3. */
function toDecimal(json: string, scale: number): string {
  const [whole, fraction = ''] = json.replaceAll('"', '').split('.')
  return scale === 0 ? whole! : `${whole}.${fraction.padEnd(scale, '0')}`
}

/** Replaces \/ by /: the server may write either. */
function withPlainSlashes(json: string): string {
  return json.replace(/\\(.)/g, (escape, character) => (character === '/' ? '/' : escape))
}

function parseList(line: string): unknown[] | undefined {
  try {
    const value: unknown = JSON.parse(UNSAFE_NUMBER.test(line) ? keepNumbers(line) : line)
    return Array.isArray(value) ? value : undefined
  } catch {
    return undefined
  }
}

const UNSAFE_NUMBER = /\d[\d.]{15}|-0[,\]}]/

/** Numbers become texts that JavaScript would write with other digits: long ones, and −0. */
function keepNumbers(json: string): string {
  let isInText = false
  return json.replace(/\\.|"|-?\d[\d.]{15,}(?:e[+-]?\d+)?|-0(?=[,\]}])/g, (token) => {
    if (token === '"') isInText = !isInText
    const isSafe = token === '"' || isInText || String(Number(token)) === token
    return isSafe ? token : `"${token}"`
  })
}

/** The elements of a JSON list as they are written. */
function elementTexts(list: string): string[] {
  const texts: string[] = []
  let depth = 0
  let start = list.indexOf('[') + 1
  for (let i = start; i < list.length; i++) {
    const character = list[i]
    if (character === '"') i = endOfText(list, i)
    else if (character === '[' || character === '{') depth++
    else if (depth > 0 && (character === ']' || character === '}')) depth--
    else if (depth === 0 && (character === ',' || character === ']')) {
      texts.push(list.slice(start, i).trim())
      start = i + 1
    }
  }
  return texts
}

function endOfText(json: string, start: number): number {
  let end = json.indexOf('"', start + 1)
  while (isEscaped(json, end)) end = json.indexOf('"', end + 1)
  return end
}

function isEscaped(json: string, at: number): boolean {
  let backslashes = 0
  while (json[at - 1 - backslashes] === '\\') backslashes++
  return backslashes % 2 === 1
}

/** Decodes the texts of a value that was read as bytes. What is no UTF-8 becomes \x00ff. */
function readBytes(value: unknown): unknown {
  if (typeof value === 'string') return bytesAsText(value)
  if (Array.isArray(value)) return value.map(readBytes)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [bytesAsText(name), readBytes(member)]),
  )
}

export function bytesAsText(characters: string): string {
  const bytes = bytesOf(characters)
  return isUtf8(bytes) ? bytes.toString() : `\\x${bytes.toString('hex')}`
}

/**
 * Returns the bytes that the characters stand for. Only characters that the server has escaped are longer
 * than one.
 */
function bytesOf(characters: string): Buffer {
  const isPlain = !/[^\0-\xff]/.test(characters)
  return isPlain
    ? Buffer.from(characters, 'latin1')
    : Buffer.concat(
        [...characters].map((one) => Buffer.from(one, one > '\xff' ? 'utf8' : 'latin1')),
      )
}
