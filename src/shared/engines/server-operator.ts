// How does a statement of ours name an operator of PostgreSQL? By its schema: for a bare name, the server takes
// whatever operator of the search path fits the types best, and anybody who may create objects there could put
// a function of their own behind it. It would run with the rights of the user who merely filters a table.

import { doubleQuoted } from '../sql/double-quoted'

export function serverOperator(sign: string, schema?: string): string {
  const place = schema === undefined ? 'pg_catalog' : doubleQuoted(schema)
  return `OPERATOR(${place}.${signs[sign] ?? sign})`
}

/** The same SQL for people to read, who see that a comparison is one. */
export function withoutServerNames(sql: string): string {
  return sql.replace(
    /('(?:[^']|'')*'|"(?:[^"]|"")*")|\bOPERATOR\((?:\w+|"(?:[^"]|"")+")\.([^\s()]+)\)|\bpg_catalog\./g,
    (_, quoted?: string, sign?: string) => quoted ?? (sign && (names[sign] ?? sign)) ?? '',
  )
}

const signs: Readonly<Record<string, string>> = {
  '!=': '<>',
  LIKE: '~~',
  ILIKE: '~~*',
  'NOT LIKE': '!~~',
  'NOT ILIKE': '!~~*',
}
const names = Object.fromEntries(Object.entries(signs).map(([name, sign]) => [sign, name]))
