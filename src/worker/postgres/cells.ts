// How PostgreSQL's text values become the cells of a result. Only what a cell can hold exactly is
// converted; dates, decimals, 64-bit integers, arrays and the rest stay the text that the server wrote.

import { hasLongNumbers } from '../../shared/json-big-integers'

type Convert = (text: string) => unknown

const toNumber: Convert = (text) => Number(text)
const toJson: Convert = (text) => {
  try {
    return hasLongNumbers(text) ? text : JSON.parse(text)
  } catch {
    return text // nested too deeply for the parser
  }
}

const converters = new Map<number, Convert>([
  [16, (text) => text === 't'], // bool
  [21, toNumber], // int2
  [23, toNumber], // int4
  [26, toNumber], // oid
  [700, toNumber], // float4
  [701, toNumber], // float8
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
