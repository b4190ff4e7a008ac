// Redacts passwords that a statement writes into a table: `INSERT INTO users (name, password) VALUES …`,
// where only the place says which value it is, and `password_hash = crypt('x', gen_salt('bf'))`.

import { sensitiveKindByName } from '../masking/sensitive-name'
import { spanEnd, sqlReading, type SqlReading } from '../sql/sql-reading'
import { writePlaceholder, type Placeholder } from './placeholder'
import { endWithinText, quoteWithinText } from './redact-password-literals'

export interface Literal {
  readonly start: number
  readonly end: number
  readonly quote: string
  readonly depth: number // of the parentheses around it
  readonly places: readonly number[] // by depth, how many commas stand before it
}

const STANDARD = sqlReading('postgres')
const BACKSLASHES = sqlReading('mysql')

export function redactPasswordColumns(sql: string, placeholder: Placeholder): string {
  if (!/pass|pwd/i.test(sql)) return sql
  return redactLiterals(sql, placeholder, (text, reading) => [
    ...insertedPasswords(text, reading),
    ...assignedPasswords(text, reading),
  ])
}

type FindLiterals = (sql: string, reading: SqlReading) => Literal[]

export function redactLiterals(sql: string, placeholder: Placeholder, find: FindLiterals): string {
  // Whether a backslash hides the quote behind it depends on the engine: in `it\'s` it does, `'C:\'` leaves it open.
  const hidesQuote = /\\['"]\s{0,20}[^\s,;)]/.test(sql)
  const redacted = redactFound(sql, find(sql, hidesQuote ? BACKSLASHES : STANDARD), placeholder)
  return /\\['"]\s{0,20}[,;)]/.test(redacted)
    ? redactFound(redacted, find(redacted, hidesQuote ? STANDARD : BACKSLASHES), placeholder)
    : redacted
}

function redactFound(sql: string, literals: Literal[], placeholder: Placeholder): string {
  let redacted = ''
  let copied = 0
  for (const { start, end, quote } of literals.sort((a, b) => a.start - b.start)) {
    const written = sql.slice(start, end)
    if (start < copied || NO_SECRET.test(written.replace(/['"\\]/g, ''))) continue
    redacted += sql.slice(copied, start) + quote + writePlaceholder(placeholder, written) + quote
    copied = end
  }
  return redacted + sql.slice(copied)
}

/** The other arguments of functions that hash a password, and secrets that are hidden already. */
const NO_SECRET =
  /^(?:bf|x?des|md5|sha-?\d{0,3}|hex|base64|escape|utf-?8|\*{3}FILL-IN(?:-\d+)?\*{3})?$/i

const INSERT =
  /\b(?:insert|replace)\b[^;()]{1,300}\(([^()]{1,5000})\)[^;()']{0,100}?\b(?:values?|select)\b/gi

function* insertedPasswords(sql: string, reading: SqlReading): Generator<Literal> {
  const reached = { at: 0 } // what stands among the values of one is not read again
  for (const insert of sql.matchAll(INSERT)) {
    if (insert.index < reached.at) continue
    const places = passwordPlaces(insert[1]!.split(','))
    if (places.size > 0) yield* literalsAt(places, sql, insert, reading, reached)
  }
}

export function passwordPlaces(columns: readonly string[]): ReadonlySet<number> {
  return new Set(
    columns.flatMap((name, place) => (sensitiveKindByName(name) === 'password' ? place : [])),
  )
}

/** Yields the literals of an INSERT that go into the columns at these places. The match ends in VALUES or SELECT. */
export function* literalsAt(
  places: ReadonlySet<number>,
  sql: string,
  { 0: insert, index }: RegExpExecArray,
  reading: SqlReading,
  reached: { at: number },
): Generator<Literal> {
  const isSelect = /select$/i.test(insert)
  const depth = isSelect ? 0 : 1
  for (const literal of literalsFrom(sql, index + insert.length, reading, reached, isSelect)) {
    if (literal.depth >= depth && places.has(literal.places[depth]!)) yield literal
  }
}

const ASSIGNMENT =
  /\b([\w$]{0,60}(?:passw(?:or)?d|passcode|pwd)[\w$]{0,60})["`\]]?\s{0,20}(?:=|<>|!=)\s{0,20}(?:(?=\\?['"])|[\w.]{1,60}\s{0,20}\()/gi

function* assignedPasswords(sql: string, reading: SqlReading): Generator<Literal> {
  const reached = { at: 0 }
  for (const { 0: found, 1: name, index } of sql.matchAll(ASSIGNMENT)) {
    if (index < reached.at || sensitiveKindByName(name!) !== 'password') continue
    const start = index + found.length
    for (const literal of literalsFrom(sql, start, reading, reached)) {
      yield literal
      if (!found.endsWith('(')) break
    }
  }
}

/** With a cast or something added it is complete, and does not begin a text within another. */
const EMPTY_TEXT = /^'' ?(?:::|\|\|)/

/**
 * Yields the literals from `start` to the end of the list, or of the parentheses that `start` is in. Of a SELECT, the
 * lists behind each UNION follow.
 */
function* literalsFrom(
  sql: string,
  start: number,
  reading: SqlReading,
  reached: { at: number },
  isSelect = false,
): Generator<Literal> {
  const places = [0]
  let isInList = true // and not in what follows the list of a SELECT, where a UNION may bring another
  const next = /['"`$(),;#/-]|\b(?:select|from|on|where|returning|insert)\b/gi
  next.lastIndex = start
  for (let found = next.exec(sql); found; found = next.exec(sql)) {
    const { 0: text, index } = found
    reached.at = index
    const word = text.toLowerCase()
    if (text === ';') return
    if (word === 'select') {
      places[places.length - 1] = 0
      if (places.length === 1) isInList = true
    } else if (word === 'insert') {
      if (!isInList) return
    } else if (text.length > 1 && places.length === 1) {
      if (!isSelect) return
      isInList = false
    }
    if (text === '(') places.push(0)
    else if (text === ',') places[places.length - 1]!++
    else if (text === ')') {
      places.pop()
      if (places.length === 0) return
    } else if (text.length === 1) {
      const quote = EMPTY_TEXT.test(sql.slice(index, index + 5))
        ? undefined
        : quoteWithinText(sql, index)
      const span = quote ? endWithinText(sql, index, quote) : spanEnd(sql, index, reading)
      if (span === index) continue
      const end = span < 0 ? sql.length : span
      next.lastIndex = reached.at = end
      // A dot behind the quotes shows that they hold a name: "users"."password".
      if (isInList && /['"$]/.test(text) && !/[.]/.test(sql[end] ?? '')) {
        yield { start: index, end, quote: quote ?? "'", depth: places.length - 1, places }
      }
    }
  }
}
