// How do the objects of a JSON file fill the cells of a table? Numbers are passed on as they are written: the
// column's type may hold more of them than a JavaScript number does.

import { replaceNumbers } from '../json-big-integers'
import type { CsvCell } from './csv-parser'

/** What a cell has to be for its column; other types read any text. */
export type JsonCellKind = 'json' | 'integer' | 'text'

/**
 * Parses an object for `jsonCell`. Marks the numbers that JavaScript would write in another way, and the names that
 * it would move to the front since they are numbers.
 */
export function parseJsonObject(text: string): ReadonlyMap<string, unknown> {
  const numbersMarked = MAY_CHANGE.test(text)
    ? replaceNumbers(text, changes, (number) => `"\\u0000${number}"`)
    : undefined
  let marked = numbersMarked ?? text
  if (MAY_MOVE.test(text)) {
    JSON.parse(text) // a syntax error is reported as it stands in the text
    marked = marked.replace(NUMBER_AS_NAME, '$1"\\u0000$2"')
  }
  const value: unknown = JSON.parse(marked)
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('Expected a JSON object')
  }
  return new Map(
    Object.entries(value).map(([name, member]) => [name.replace(/^\0(?=\d)/, ''), member]),
  )
}

export function jsonCell(value: unknown, kind: JsonCellKind = 'text'): CsvCell {
  if (value === null || value === undefined) return null
  if (typeof value === 'object' || kind === 'json') {
    return JSON.stringify(value).replace(MARKED_IN_JSON, (_, number: string, colon: string) =>
      colon ? `"${number}":` : number,
    )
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
export function jsonKeys(objects: readonly ReadonlyMap<string, unknown>[]): string[] {
  return [...new Set(objects.flatMap((object) => [...object.keys()]))]
}

const changes = (number: string) => String(Number(number)) !== number

/** Matches all texts that hold a number to mark, and few others: most files need no second look. */
const MAY_CHANGE = /[\d.]{16}|\d[eE][+-]?\d|\.\d*0(?!\d)|0\.000000|-0(?![\d.])/

const MAY_MOVE = /"\d+"\s*:/
// Finds nothing within a text, where a quote has a backslash before it.
const NUMBER_AS_NAME = /([{,\s])"(\d+)"(?=\s*:)/g

// No JSON text of a database holds a NUL, so it marks the numbers.
const MARKED_IN_JSON = /"\\u0000(-?\d[^"]*)"(:?)/g
