// Before an edited row is written, its old values are compared with what the database holds, so that
// nobody's change is overwritten unseen. Which columns can be compared, and how is that written?

import type { SqlEngine } from '../engines/engine-caps'
import { isImpossibleDate } from '../engines/impossible-date'
import type { SqlDialect } from '../engines/sql-dialect'

export interface EditGuard {
  readonly column: string
  readonly type?: string | undefined // as the result names it
  readonly value: string | null // as the user saw it
  readonly noEquality?: boolean | undefined
  readonly operatorSchema?: string | undefined // of the type's equality, unless that is the server's own
  readonly orValue?: string | null | undefined // what an interrupted commit may have saved already
}

/**
 * How a column is compared: by the equality of its type, as the document or the number that it stands for, as
 * its exact text or bytes, or by a checksum of that where it is too long to travel twice.
 */
export type GuardPlan = 'skip' | 'eq' | 'json-cast' | 'number' | 'text' | 'bytes' | 'checksum'

export const MAX_GUARD_CHARS = 64 * 1024 // longer values are compared by checksum, as MySQL limits a statement's length

/** Chooses how a column is compared. It is skipped when its text form does not say for certain what the row holds. */
export function planGuard(
  engine: SqlEngine,
  { type, value, noEquality }: Omit<EditGuard, 'column'>,
): GuardPlan {
  const { base, isArray } = parseType(type)
  switch (engine) {
    case 'postgres':
      if (base === 'json' && !isArray) return value?.includes('\\u0000') ? 'skip' : 'json-cast'
      if (POSTGRES_ROUNDED.test(base)) return 'text'
      // A collation may call Anna and anna equal.
      return noEquality || POSTGRES_AS_TEXT.test(base) ? 'text' : 'eq'
    case 'mysql':
      if (noEquality) return 'skip'
      if (base === 'vector') return 'bytes'
      if (value !== null && value.length > MAX_GUARD_CHARS) return 'checksum'
      if (/^(?:float|double|real)$/.test(base)) return 'number'
      // A time without its zone may stand for two moments, a collation may call Anna and anna equal, and a
      // document never equals its text.
      if (/^(?:timestamp|json|char|varchar|\w*text)$/.test(base)) return 'text'
      return /^date/.test(base) && isImpossibleDate(value) ? 'text' : 'eq'
    case 'sqlite':
      if (noEquality) return 'skip'
      return value !== null && /^(?:real|float|double|double precision)$/.test(base)
        ? 'number'
        : 'eq'
    case 'clickhouse':
    case 'duckdb':
      return 'skip'
  }
}

/** Returns what stands for a value in the statement, which is nearly always a placeholder. */
export type WriteGuardValue = (value: string | number | null) => string

type GuardDialect = Pick<SqlDialect, 'engine' | 'quoteIdent' | 'operator'>

/**
 * Returns the SQL condition that a column still has its old value, NULL included. Undefined when it is not compared.
 */
export function guardPredicate(
  dialect: GuardDialect,
  guard: EditGuard,
  write: WriteGuardValue,
): string | undefined {
  const { value, orValue = value } = guard
  const either = [...new Set([value, orValue])].map((one) => ({ ...guard, value: one }))
  // Nothing is written unless all can be compared: the statement would have a parameter that it does not use.
  if (either.some((one) => planGuard(dialect.engine, one) === 'skip')) return undefined
  const conditions = either.map((one) => valuePredicate(dialect, one, write))
  return conditions.length > 1 ? `(${conditions.join(' OR ')})` : conditions[0]
}

function valuePredicate(
  { engine, quoteIdent, operator }: GuardDialect,
  guard: EditGuard,
  write: WriteGuardValue,
): string | undefined {
  const plan = planGuard(engine, guard)
  if (plan === 'skip') return undefined
  const { value } = guard
  const name = quoteIdent(guard.column)
  if (engine === 'mysql') return mysqlPredicate(name, plan, guard, write)
  if (engine === 'sqlite') {
    const number = plan === 'number' ? Number(value) : NaN
    if (Number.isFinite(number)) return `${name} IS ${write(number)}`
    if (plan === 'number' && !Number.isNaN(number))
      return `${name} IS ${number > 0 ? '' : '-'}9e999`
    // Whatever its type, a SQLite column may hold either the bytes or a text that looks like them.
    const hex = bytesOf(value ?? '') && value!.slice(2)
    if (hex !== undefined) return `(${name} IS X'${hex}' OR CAST(${name} AS TEXT) IS '\\x${hex}')`
    const written = write(value)
    // The column's own collation may call different texts equal.
    return `(${name} IS ${written} COLLATE BINARY OR CAST(${name} AS TEXT) IS ${written} COLLATE BINARY)`
  }
  // IS NOT DISTINCT FROM would take its equality from the search path.
  if (value === null) return `${name}::pg_catalog.text IS NULL` // a row of NULLs is NULL itself, but its text is not
  switch (plan) {
    case 'json-cast':
      return `${name}::pg_catalog.jsonb ${operator('=')} ${write(value)}::pg_catalog.jsonb`
    case 'text': {
      if (guard.noEquality) {
        return `${name}::pg_catalog.text COLLATE "C" ${operator('=')} ${asWrittenBySession(name, write(value))}`
      }
      const { base, isArray } = parseType(guard.type)
      // A cast to text includes an XML document's declaration, which the server leaves out when it sends one.
      const text = base === 'xml' && !isArray ? `pg_catalog.xml_out(${name})` : name
      // The session may round what it writes, and the user saw more digits.
      const type = /^(?:real|double precision)$/.test(base) ? base : `pg_catalog.${base}`
      const rounded = POSTGRES_ROUNDED.test(base) ? `::${type}${isArray ? '[]' : ''}` : ''
      return `${text}::pg_catalog.text COLLATE "C" ${operator('=')} ${write(value)}${rounded}::pg_catalog.text`
    }
    default:
      return `${name} ${operator('=', guard.operatorSchema)} ${write(value)}`
  }
}

/**
 * A value as text, in the session's own forms of dates and numbers: a composite may hold some, and we show them in
 * others. PostgreSQL reads it as the type of the column, which needs no name here.
 */
export function asWrittenBySession(column: string, value: string): string {
  return `(CASE WHEN true THEN ${value} ELSE ${column} END)::pg_catalog.text`
}

function mysqlPredicate(
  name: string,
  plan: Exclude<GuardPlan, 'skip'>,
  { type, value }: EditGuard,
  write: WriteGuardValue,
): string {
  switch (plan) {
    case 'checksum': {
      const isText = /char|text/.test(parseType(type).base)
      const bytes = isText ? undefined : bytesOf(value ?? '')
      const compared = bytes ? name : `CONVERT(${name} USING utf8mb4)`
      return `CRC32(${compared}) <=> ${write(crc32(bytes ?? new TextEncoder().encode(value ?? '')))}`
    }
    case 'number': // as the server writes it, for it rounds a FLOAT
      return `CAST(${name} AS CHAR) + 0e0 <=> ${write(value)}`
    case 'bytes':
      return `CAST(${name} AS BINARY) <=> ${write(value)}`
    case 'text':
      return `${exactMysqlText(name)} <=> ${exactMysqlText(write(value))}`
    default:
      return `${name} <=> ${write(value)}`
  }
}

/** Converts a text to bytes in one character set, since a collation would overlook some changes. */
function exactMysqlText(expression: string): string {
  return `CAST(CONVERT(${expression} USING utf8mb4) AS BINARY)`
}

/** Returns the bytes of a value such as \x00ff; undefined for any other text. */
function bytesOf(text: string): Uint8Array | undefined {
  const hex = /^\\x((?:[0-9a-f]{2})*)$/i.exec(text)?.[1]
  return hex === undefined
    ? undefined
    : Uint8Array.from(hex.match(/../g) ?? [], (pair) => parseInt(pair, 16))
}

const crcTable = Uint32Array.from({ length: 256 }, (_, byte) => {
  let crc = byte
  for (let bit = 0; bit < 8; bit++) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1
  return crc
})

function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff
  for (const byte of bytes) crc = crcTable[(crc ^ byte) & 0xff]! ^ (crc >>> 8)
  return (crc ^ 0xffffffff) >>> 0
}

// Old servers round such numbers when they write them, and new ones can be told to.
const POSTGRES_ROUNDED =
  /^(?:float[48]|real|double precision|point|lseg|box|path|polygon|circle|line)$/

const POSTGRES_AS_TEXT =
  /^(?:text|varchar|character varying|citext|json|xml|jsonpath|pg_snapshot|txid_snapshot|refcursor|record|reg\w+)$/

/** numeric(10,2) is numeric; int4[] and _int4 are arrays of int4. */
function parseType(type = ''): { base: string; isArray: boolean } {
  const name = type
    .toLowerCase()
    .replace(/^([^(]*)\(.*\)/s, '$1')
    .trim()
  const base = name.endsWith('[]') ? name.slice(0, -2) : name.replace(/^_/, '')
  return { base, isArray: base !== name }
}
