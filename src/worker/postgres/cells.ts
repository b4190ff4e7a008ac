// How PostgreSQL's text values become the cells of a result. Only what a cell can hold exactly is
// converted; dates, decimals, 64-bit integers, arrays and the rest stay the text that the server wrote.

import { floatCell } from '../float-cell'

type Convert = (text: string) => unknown

const DEEPEST_JSON = 200 // packing and showing a value go one call deeper with each level

const toNumber: Convert = (text) => Number(text)
const toFloat: Convert = (text) => floatCell(Number(text))

/**
 * A string in a JSON column is the document's own text, on every engine. So a document stays a text where its
 * value would pass for one or for NULL, or would be written out differently: 1.10, 1e400, a name used twice.
 */
const toJson: Convert = (text) => {
  try {
    const value: unknown = JSON.parse(text)
    if (value === null || typeof value === 'string') return text
    if (text.length > 2 * DEEPEST_JSON && isDeeperThan(DEEPEST_JSON, value)) return text
    return lacksOnlyBlanks(JSON.stringify(value), text) ? value : text
  } catch {
    return text // nested too deeply for the parser
  }
}

function lacksOnlyBlanks(compact: string, text: string): boolean {
  let matched = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === compact.charCodeAt(matched)) matched++
    else if (code > 0x20) return false
  }
  return matched === compact.length
}

function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return levels === 0 || Object.values(value).some((inner) => isDeeperThan(levels - 1, inner))
}

const converters = new Map<number, Convert>([
  [16, (text) => text === 't'], // bool
  [21, toNumber], // int2
  [23, toNumber], // int4
  [26, toNumber], // oid
  [700, toFloat], // float4
  [701, toFloat], // float8
  [114, toJson], // json
  [3802, toJson], // jsonb
])

/** Undefined when the type keeps its text. */
export function cellConverter(typeOid: number): Convert | undefined {
  return converters.get(typeOid)
}

/** What a bind parameter looks like to the server, which takes its type from the statement. */
export function toParameter(value: unknown): string | Buffer | null {
  if (value === null || value === undefined) return null
  if (value instanceof Date) return value.toISOString()
  if (ArrayBuffer.isView(value)) {
    return Buffer.from(value.buffer, value.byteOffset, value.byteLength)
  }
  if (Array.isArray(value)) return arrayLiteral(value)
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

function arrayLiteral(items: unknown[]): string {
  const elements = items.map((item) => {
    if (Array.isArray(item)) return arrayLiteral(item)
    const text = toParameter(item)
    if (text === null) return 'NULL'
    if (typeof text !== 'string') return `"\\\\x${text.toString('hex')}"`
    return `"${text.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}"`
  })
  return `{${elements.join(',')}}`
}
