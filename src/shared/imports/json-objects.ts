// How do the objects of a JSON file fill the cells of a table?

import { replaceBigInts } from '../json-big-integers'
import type { CsvCell } from './csv-parser'

/** The object in a text. Integers that a number would round are big integers in it. */
export function parseJsonObject(text: string): Record<string, unknown> {
  const marked = replaceBigInts(text, (digits) => `"\\u0000${digits}"`)
  const value: unknown = marked === undefined ? JSON.parse(text) : JSON.parse(marked, unmark)
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    throw new Error('Expected a JSON object')
  }
  // Without a prototype, a column named "constructor" is empty where the file leaves it out.
  return Object.setPrototypeOf(value, null) as Record<string, unknown>
}

export function jsonCell(value: unknown): CsvCell {
  if (value === null || value === undefined) return null
  if (typeof value !== 'object') return String(value)
  return JSON.stringify(value, mark).replace(/"\\u0000(-?\d+)"/g, '$1')
}

/** Every member name of the objects, in the order in which they first occur. */
export function jsonKeys(objects: readonly object[]): string[] {
  return [...new Set(objects.flatMap((object) => Object.keys(object)))]
}

// JSON.parse and JSON.stringify know no big integers, so these pass them as a NUL and the digits.

function mark(_key: string, value: unknown): unknown {
  return typeof value === 'bigint' ? `\0${value}` : value
}

function unmark(_key: string, value: unknown): unknown {
  return typeof value === 'string' && /^\0-?\d+$/.test(value) ? BigInt(value.slice(1)) : value
}
