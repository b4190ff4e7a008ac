// How do the objects of a JSON file fill the cells of a table? Numbers are passed on as they are written: the
// column's type may hold more of them than a JavaScript number does.

import { replaceNumbers } from '../json-big-integers'
import type { CsvCell } from './csv-parser'

/** What a cell has to be for its column; other types read any text. */
export type JsonCellKind = 'json' | 'integer' | 'text'

/** The object in a text, for `jsonCell`: numbers that JavaScript would write in another way are marked. */
export function parseJsonObject(text: string): Record<string, unknown> {
  const marked = MAY_CHANGE.test(text)
    ? replaceNumbers(text, changes, (number) => `"\\u0000${number}"`)
    : undefined
  const value: unknown = JSON.parse(marked ?? text)
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('Expected a JSON object')
  }
  // Without a prototype, a column named "constructor" is empty where the file leaves it out.
  return Object.setPrototypeOf(value, null) as Record<string, unknown>
}

export function jsonCell(value: unknown, kind: JsonCellKind = 'text'): CsvCell {
  if (value === null || value === undefined) return null
  if (typeof value === 'object' || kind === 'json') {
    return JSON.stringify(value).replace(MARKED_IN_JSON, '$1')
  }
  const text = String(value)
  if (!text.startsWith('\0')) return text
  const number = text.slice(1)
  // The server takes 1.0 and 1e3 for no integers, although they are.
  return kind === 'integer' && Number.isSafeInteger(Number(number))
    ? String(Number(number))
    : number
}

/** Every member name of the objects, in the order in which they first occur. */
export function jsonKeys(objects: readonly object[]): string[] {
  return [...new Set(objects.flatMap((object) => Object.keys(object)))]
}

const changes = (number: string) => String(Number(number)) !== number

/** Finds all texts with such a number, and few others: most files need no second look. */
const MAY_CHANGE = /[\d.]{16}|\d[eE][+-]?\d|\.\d*0(?!\d)|0\.000000|-0(?![\d.])/

// No JSON text of a database holds a NUL, so it marks the numbers.
const MARKED_IN_JSON = /"\\u0000(-?\d[^"]*)"/g
