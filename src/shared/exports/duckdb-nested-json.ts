// How is a list, struct, map or union of DuckDB written as JSON? Its long whole numbers arrive as texts, and only the
// column's type tells them from other texts: as strings they would be no numbers to whoever reads the file.

import { jsonText } from '../engines/cell-text'
import { argumentsOf, membersOf } from './duckdb-nested-literal'

export const NESTED_TYPE = /^(?:struct|map|union)\(|\[\d*\]$/

export function duckdbNestedJson(value: unknown, type: string): string {
  if (typeof value === 'string') {
    return LONG_NUMBER.test(type) && /^-?\d+$/.test(value) ? value : JSON.stringify(value)
  }
  if (typeof value !== 'object' || value === null) return jsonText(value) ?? 'null'
  if (Array.isArray(value)) {
    const elementType =
      type.startsWith('map(') && type.endsWith(')') ? type : type.slice(0, type.lastIndexOf('['))
    return `[${value.map((element) => duckdbNestedJson(element, elementType)).join(',')}]`
  }
  const members = typesOfMembers(value, type)
  const texts = Object.entries(value).map(
    ([name, member]) =>
      `${JSON.stringify(name)}:${duckdbNestedJson(member, members.get(name.toLowerCase()) ?? '')}`,
  )
  return `{${texts.join(',')}}`
}

const LONG_NUMBER = /^u?(?:big|huge)int$/

/** The elements of a map and the value of a union are records, too. */
function typesOfMembers(value: object, type: string): ReadonlyMap<string, string> {
  if (type.startsWith('map(')) {
    const [key = '', member = ''] = argumentsOf(type)
    return new Map([
      ['key', key],
      ['value', member],
    ])
  }
  const members = membersOf(type)
  if (!type.startsWith('union(') || !('tag' in value)) return members
  return new Map([['value', members.get(String(value.tag).toLowerCase()) ?? '']])
}
