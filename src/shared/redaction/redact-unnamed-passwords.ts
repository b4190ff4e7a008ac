// Redacts the passwords of an INSERT that names no columns: `INSERT INTO users VALUES (1, 'ann', 'x')`. Only
// who knows the table can tell which value it is.

import { ownerKey } from '../schema/relation-key'
import type { SchemaColumn } from '../schema/schema-info'
import type { SqlReading } from '../sql/sql-reading'
import type { Placeholder } from './placeholder'
import { literalsAt, redactLiterals, passwordPlaces, type Literal } from './redact-password-columns'

/** A table that holds passwords, and where they stand in a row. Names are in lower case. */
export interface PasswordTable {
  readonly key: string
  readonly schema: string
  readonly name: string
  readonly places: ReadonlySet<number>
}

export function passwordTables(columns: readonly SchemaColumn[]): PasswordTable[] {
  const tables = new Map<string, SchemaColumn[]>()
  for (const column of columns) {
    if (/pass|pwd/i.test(column.name)) tables.set(ownerKey(column), [])
  }
  if (tables.size === 0) return []
  for (const column of columns) tables.get(ownerKey(column))?.push(column)
  return [...tables].flatMap(([key, ofTable]) => {
    const { schema, table } = ofTable[0]!
    const places = placesInRow(ofTable)
    if (places.size === 0) return []
    return { key, schema: schema.toLowerCase(), name: table.toLowerCase(), places }
  })
}

/** Some engines expect a value for a computed column, others none, so both places of a password count. */
function placesInRow(columns: readonly SchemaColumn[]): ReadonlySet<number> {
  const row = columns
    .filter(({ isLeftOut }) => !isLeftOut)
    .toSorted((one, other) => one.ordinal - other.ordinal)
  const withoutComputed = row.filter(({ isGenerated }) => !isGenerated)
  return new Set(
    [row, withoutComputed].flatMap((columns) => [
      ...passwordPlaces(columns.map(({ name }) => name)),
    ]),
  )
}

export function redactUnnamedPasswords(
  sql: string,
  tables: readonly PasswordTable[],
  placeholder: Placeholder,
): string {
  if (tables.length === 0 || !/\b(?:insert|replace)\b/i.test(sql)) return sql
  return redactLiterals(sql, placeholder, (text, reading) => [
    ...unnamedPasswords(text, reading, tables),
  ])
}

const INSERT =
  /\b(?:insert|(?<!\bor\s)replace)\b([^;()']{1,300}?)(?:\(\s?\*\s?\)[^;()']{1,50}?)?\b(?:values?|select)\b/gi
const NAMES = /"[^"]+"|`[^`]+`|\[[^[\]]+\]|[\p{L}\p{N}_$]+|\./gu

function* unnamedPasswords(
  sql: string,
  reading: SqlReading,
  tables: readonly PasswordTable[],
): Generator<Literal> {
  const reached = { at: 0 }
  const known = new Map<string, ReadonlySet<number>>() // a dump names the same table thousands of times
  for (const insert of sql.matchAll(INSERT)) {
    if (insert.index < reached.at) continue
    const target = insert[1]!
    const places = known.get(target) ?? placesIn(target, tables)
    known.set(target, places)
    if (places.size > 0) yield* literalsAt(places, sql, insert, reading, reached)
  }
}

/** The places of the passwords in the tables that the beginning of an INSERT may name. */
function placesIn(target: string, tables: readonly PasswordTable[]): ReadonlySet<number> {
  const last = target.split(/\binsert\b/i).at(-1)! // a trigger or a comment may speak of another one before
  const names = (last.match(NAMES) ?? []).map((name) =>
    name.replace(/^["`[]|["`\]]$/g, '').toLowerCase(),
  )
  const named = tables.filter(({ schema, name }) =>
    names.some(
      (written, at) =>
        written === name &&
        names[at + 1] !== '.' &&
        (names[at - 1] !== '.' || names[at - 2] === schema),
    ),
  )
  return new Set(named.flatMap((table) => [...table.places]))
}
