// Where do the comments, strings and quoted names of a SQL text end? Every scanner of SQL asks here,
// so that none of them finds a keyword or a semicolon where the server reads a string, or the reverse.

import type { SqlEngine } from '../engines/engine-caps'
import { ofEngine } from '../engines/of-engine'

export interface SqlReading {
  readonly nestedComments: boolean
  readonly hashComments: boolean
  readonly slashComments: boolean // from // to the end of the line
  readonly carriageReturnEndsComment: boolean
  readonly dashesNeedBlank: boolean // 5--1 subtracts
  readonly escapeStrings: boolean // E'…', where a backslash escapes
  readonly escapeStringsContinue: boolean // E'…', a new line and '…' are one string
  readonly backslashes: string // the quotes between which a backslash escapes
  readonly dollarBodies: boolean // $tag$ … $tag$
  readonly backquotedNames: boolean // `name`
  readonly bracketedNames: boolean // [name]
  readonly wideBlanks: RegExp | undefined // separate words, as a no-break space may; elsewhere they are letters
  readonly executedComments: boolean // /*! … */ holds code
  readonly curledQuotes: boolean // ‘text’ and “name”, as word processors write them
}

// Also used when the engine is not known.
const postgres: SqlReading = {
  nestedComments: true,
  hashComments: false,
  slashComments: false,
  carriageReturnEndsComment: true,
  dashesNeedBlank: false,
  escapeStrings: true,
  escapeStringsContinue: true,
  backslashes: '',
  dollarBodies: true,
  backquotedNames: true, // also for an engine that is not known
  bracketedNames: false,
  wideBlanks: undefined,
  executedComments: false,
  curledQuotes: false,
}

const duckdb: SqlReading = {
  ...postgres,
  escapeStringsContinue: false,
  // A tag such as $a b$ may hold one, and is found as a whole.
  wideBlanks:
    /\$(?:[A-Za-z_\u0080-\uFFFF][\w\u0080-\uFFFF]*)?\$|[\u00a0\u2000-\u200b\u202f\u205f\u2060\u3000\ufeff]/g,
}

const plain: SqlReading = {
  ...postgres,
  carriageReturnEndsComment: false,
  escapeStrings: false,
  escapeStringsContinue: false,
}

const mysql: SqlReading = {
  ...plain,
  nestedComments: false,
  hashComments: true,
  dashesNeedBlank: true,
  backslashes: '\'"',
  dollarBodies: false,
  executedComments: true,
}

const sqlite: SqlReading = {
  ...plain,
  nestedComments: false,
  dollarBodies: false,
  bracketedNames: true,
}

const clickhouse: SqlReading = {
  ...plain,
  hashComments: true,
  slashComments: true,
  backslashes: '\'"`',
  wideBlanks: /[\u0085\u00a0\u180e\u2000-\u200d\u2028\u2029\u202f\u205f\u2060\u3000\ufeff]/g,
  curledQuotes: true,
}

const readings: Readonly<Record<SqlEngine, SqlReading>> = {
  postgres,
  mysql,
  sqlite,
  clickhouse,
  duckdb,
}

export function sqlReading(engine?: string | null): SqlReading {
  if (engine != null && engine === ofSession?.engine) return ofSession.reading
  return ofEngine(readings, engine) ?? postgres
}

let ofSession: { readonly engine: string; readonly reading: SqlReading } | undefined

/**
 * Reads SQL from now on as the open session does, of which each process has one. PostgreSQL and MySQL can be told to
 * take a backslash for an escape, or for a plain character; undefined: as they usually do.
 */
export function readAsSession(engine: string, backslashEscapes: boolean | undefined): void {
  const usual = ofEngine(readings, engine)
  const escaped = engine === 'mysql' ? mysql.backslashes : "'"
  ofSession =
    usual && backslashEscapes !== undefined
      ? { engine, reading: { ...usual, backslashes: backslashEscapes ? escaped : '' } }
      : undefined
}

const SPACE = 1
const DIGIT = 2
const WORD_START = 4
const OPENER = 8 // may begin a comment, a string or a quoted name
const kinds = new Uint8Array(65_536).fill(WORD_START, 0x80)
mark('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz_', WORD_START)
mark('0123456789', DIGIT)
mark('-/#\'"`$[', OPENER)
mark('\t\n\v\f\r ', SPACE)
// Within a word even a wide blank is a letter, as it is for PostgreSQL.
mark('\u0085\u00a0\u1680\u180e\u2028\u2029\u202f\u205f\u2060\u3000\ufeff', SPACE | WORD_START)
kinds.fill(SPACE | WORD_START, 0x2000, 0x200e)

/** All of them, within the brackets of a pattern. Some are no blanks to JavaScript. */
export const BLANKS = String.raw`\s\u0085\u180e\u200b-\u200d\u2060`

function mark(chars: string, kind: number): void {
  for (const char of chars) kinds[char.charCodeAt(0)] = kind
}

export const isSpace = (code: number) => (kinds[code]! & SPACE) !== 0
export const isDigit = (code: number) => kinds[code] === DIGIT
export const isWordStart = (code: number) => (kinds[code]! & WORD_START) !== 0
const isWordPart = (code: number) => (kinds[code]! & (WORD_START | DIGIT)) !== 0 || code === 0x24

/** Writes an ordinary blank for each wide one that separates words. Every character keeps its place. */
export function withPlainBlanks(sql: string, { wideBlanks }: SqlReading): string {
  return wideBlanks ? sql.replace(wideBlanks, (found) => (found.length > 1 ? found : ' ')) : sql
}

/** Whether the character begins no word, comment, string or quoted name on any engine. */
export const standsAlone = (code: number) => (kinds[code]! & (WORD_START | OPENER)) === 0

/** The end of the word that begins at `start`. */
export function wordEnd(sql: string, start: number): number {
  let i = start + 1
  while (i < sql.length && isWordPart(sql.charCodeAt(i))) i++
  return i
}

/**
 * The end of the comment, string, quoted name or dollar-quoted body that begins at `start`; `start`
 * itself when none begins there, and -1 when it never closes. Words before it must have been passed
 * as a whole, since a quote or a dollar sign means something else within a word.
 */
export function spanEnd(sql: string, start: number, reading: SqlReading): number {
  const code = sql.charCodeAt(start)
  if (kinds[code] !== OPENER) {
    if (reading.curledQuotes && (code === 0x2018 || code === 0x201c)) {
      return after(sql.indexOf(code === 0x2018 ? '’' : '”', start), 1)
    }
    return reading.escapeStrings && startsEscapeString(sql, start)
      ? escapeStringEnd(sql, start + 1, reading)
      : start
  }
  switch (sql[start]) {
    case "'":
    case '"':
    case '`':
      if (code === 0x60 && !reading.backquotedNames) return start
      return quotedEnd(sql, start + 1, code, reading.backslashes.includes(sql[start]!))
    case '-':
      return startsLineComment(sql, start, reading) ? lineCommentEnd(sql, start, reading) : start
    case '#':
      return reading.hashComments ? lineCommentEnd(sql, start, reading) : start
    case '/':
      if (reading.slashComments && sql[start + 1] === '/')
        return lineCommentEnd(sql, start, reading)
      return sql[start + 1] === '*' ? blockCommentEnd(sql, start, reading.nestedComments) : start
    case '$':
      return reading.dollarBodies ? dollarBodyEnd(sql, start) : start
    default:
      return reading.bracketedNames ? after(sql.indexOf(']', start), 1) : start
  }
}

/** Whether the comment at `start` is one that MySQL and MariaDB run, as in the dumps they write. */
export function isExecutedComment(sql: string, start: number, reading: SqlReading): boolean {
  return reading.executedComments && /^\/\*M?!/.test(sql.slice(start, start + 4))
}

/** Tells a comment from the other spans, by its first character. */
export function isComment(sql: string, start: number): boolean {
  return '-/#'.includes(sql[start]!)
}

const after = (index: number, length: number) => (index < 0 ? -1 : index + length)

export function startsEscapeString(sql: string, start: number): boolean {
  return (
    sql.charCodeAt(start + 1) === 0x27 &&
    (sql[start] === 'E' || sql[start] === 'e') &&
    !(start > 0 && isDigit(sql.charCodeAt(start - 1)))
  )
}

function startsLineComment(sql: string, start: number, reading: SqlReading): boolean {
  if (sql.charCodeAt(start + 1) !== 0x2d) return false
  if (!reading.dashesNeedBlank || start + 2 === sql.length) return true
  const next = sql.charCodeAt(start + 2)
  return next <= 0x20 || next === 0x7f // any control character does for a blank
}

// A line comment may also end with the text, so it always closes.
function lineCommentEnd(sql: string, start: number, reading: SqlReading): number {
  for (let i = start; i < sql.length; i++) {
    const code = sql.charCodeAt(i)
    if (code === 0x0a || (code === 0x0d && reading.carriageReturnEndsComment)) return i + 1
  }
  return sql.length
}

function blockCommentEnd(sql: string, start: number, nested: boolean): number {
  if (!nested) return after(sql.indexOf('*/', start + 2), 2)
  let depth = 1
  let i = start + 2
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
    if (code === 0x2a && sql.charCodeAt(i + 1) === 0x2f) {
      i += 2
      if (--depth === 0) return i
    } else if (code === 0x2f && sql.charCodeAt(i + 1) === 0x2a) {
      i += 2
      depth++
    } else i++
  }
  return -1
}

/** Just past the quote that ends what is quoted from `start` on, or -1. */
export function quotedEnd(sql: string, start: number, quote: number, backslash: boolean): number {
  for (let i = start; i < sql.length; i++) {
    const code = sql.charCodeAt(i)
    if (code === quote) {
      if (sql.charCodeAt(i + 1) !== quote) return i + 1
      i++
    } else if (backslash && code === 0x5c) i++
  }
  return -1
}

function escapeStringEnd(sql: string, quote: number, reading: SqlReading): number {
  let end = quotedEnd(sql, quote + 1, 0x27, true)
  while (reading.escapeStringsContinue && end >= 0) {
    const next = continuation(sql, end, reading)
    if (next < 0) break
    end = quotedEnd(sql, next + 1, 0x27, true)
  }
  return end
}

// The quote that carries a string on: only blanks and line comments before it, and a new line.
function continuation(sql: string, start: number, reading: SqlReading): number {
  let newLine = false
  let i = start
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
    if (code === 0x27) return newLine ? i : -1
    if (code === 0x2d && startsLineComment(sql, i, reading)) {
      i = lineCommentEnd(sql, i, reading)
      newLine = true
    } else if (isSpace(code)) {
      newLine ||= code === 0x0a || code === 0x0d
      i++
    } else return -1
  }
  return -1
}

const dollarTag = /\$(?:[A-Za-z_\u0080-\uFFFF][A-Za-z0-9_\u0080-\uFFFF]*)?\$/y

export function dollarTagAt(sql: string, start: number): string | undefined {
  dollarTag.lastIndex = start
  return dollarTag.exec(sql)?.[0]
}

function dollarBodyEnd(sql: string, start: number): number {
  const tag = dollarTagAt(sql, start)
  return tag === undefined ? start : after(sql.indexOf(tag, start + tag.length), tag.length)
}

/** Where the first code begins, after blanks and comments; the text's length when there is none. */
export function codeStart(sql: string, engine?: string | null): number {
  const reading = sqlReading(engine)
  let i = 0
  while (i < sql.length) {
    if (isSpace(sql.charCodeAt(i))) i++
    else {
      const end = isComment(sql, i) ? spanEnd(sql, i, reading) : i
      if (end === i) return i
      i = end < 0 ? sql.length : end
    }
  }
  return sql.length
}
