// How does a row become a record of a JSON file? The text is put together member by member: an
// object would move columns named 2024 and 2025 to the front.

import { bytesText } from '../engines/cell-text'
import { prettyJson } from '../json-text'
import { isJsonDocument } from '../results/is-json-document'
import type { ColumnMeta, Row } from '../results/query-result'
import { duckdbNestedJson, NESTED_TYPE } from './duckdb-nested-json'

/** The member name of each column. A name that is taken gets _2, _3 and so on. */
export function uniqueColumnKeys(columns: readonly Pick<ColumnMeta, 'name'>[]): string[] {
  const taken = new Set<string>()
  const nextNumbers = new Map<string, number>()
  return columns.map(({ name }) => {
    let key = name
    let number = nextNumbers.get(name) ?? 2
    while (taken.has(key)) key = `${name}_${number++}`
    nextNumbers.set(name, number)
    taken.add(key)
    return key
  })
}

/** One row as an indented record, to stand inside an array. */
export function formatJsonRecord(
  keys: readonly string[],
  row: Readonly<Row>,
  types: readonly string[],
): string {
  const members: string[] = []
  for (const [index, key] of keys.entries()) {
    const value = row[index]
    if (value === undefined) continue
    const document = documentText(value, types[index]!)
    const indented = document && prettyJson(document)?.replaceAll('\n', '\n    ')
    members.push(`    ${JSON.stringify(key)}: ${indented ?? indentedJson(value)}`)
  }
  return members.length > 0 ? `{\n${members.join(',\n')}\n  }` : '{}'
}

/**
 * The JSON text of a cell that is a document, with each digit of its numbers. Undefined for any other cell; the
 * text may also be a mask that hides a document.
 */
function documentText(value: unknown, type: string): string | undefined {
  if (typeof value === 'string') return isJsonDocument(type) ? value : undefined
  const isNested = typeof value === 'object' && value !== null && NESTED_TYPE.test(type)
  return isNested ? duckdbNestedJson(value, type) : undefined
}

function indentedJson(value: unknown): string {
  if (typeof value !== 'object') return JSON.stringify(keepNumbers('', value))
  if (value instanceof Uint8Array) return JSON.stringify(bytesText(value))
  return JSON.stringify(value, keepNumbers, 2).replaceAll('\n', '\n    ')
}

/** JSON has no NaN and no infinities, and its readers round big integers: these become strings. */
function keepNumbers(_key: string, value: unknown): unknown {
  const needsString =
    typeof value === 'bigint' || (typeof value === 'number' && !Number.isFinite(value))
  return needsString ? String(value) : value
}
