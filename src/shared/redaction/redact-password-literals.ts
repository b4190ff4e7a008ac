// Redacts the passwords that SQL names as such, in the words of each engine. A literal is redacted
// whole, however it quotes: an early end would leave the rest of the password behind. The end may
// be missing, since statements are mistyped and long ones are cut.

import { BLANKS, isComment, isSpace, quotedEnd, spanEnd, sqlReading } from '../sql/sql-reading'
import type { SqlReading } from '../sql/sql-reading'
import { writePlaceholder, type Placeholder } from './placeholder'

const POSTGRES: SqlReading = { ...sqlReading('postgres'), hashComments: true }

/** The words stay as they were, with `'***'` or another placeholder in place of the literal after them. */
export function redactPasswordLiterals(sql: string, placeholder: Placeholder = '***'): string {
  if (!MAY_NAME_PASSWORD.test(sql)) return sql
  const redacted = redactWith(sql, POSTGRES, placeholder)
  // PostgreSQL allows a comment within a comment. Elsewhere such a comment ends sooner.
  return redacted.includes('/*')
    ? redactWith(redacted, { ...POSTGRES, nestedComments: false }, placeholder)
    : redacted
}

const MAY_NAME_PASSWORD =
  /password|passphrase|secret|identified|(?:bearer|session)_token|encryption_key|connection_string/i
const IDENTIFIED = /\bidentified/gi
const SET_PASSWORD =
  /(?:^|;)\s*set\s+password\s*(?:for\s[^=;]{1,300})?=\s*(?:password\s*\(\s*)?(?=["'\\])/gi
// The words after the password are DuckDB's, for its secrets, its files and its settings.
const PASSWORD =
  /\b(?:(?:ssl|master_|source_)?password|passphrase|(?:s3_)?secret_access_key|(?:client_)?secret|(?:s3_)?session_token|bearer_token|encryption_key|connection_string)/gi

function redactWith(sql: string, reading: SqlReading, placeholder: Placeholder): string {
  const afterBy = afterIdentified(new Gaps(sql, reading))
  const identified = redactAfter(sql, IDENTIFIED, afterBy, mysqlEnd, placeholder)
  const set = redactAfter(identified, SET_PASSWORD, (end) => end, mysqlEnd, placeholder)
  return redactAfter(set, PASSWORD, afterPassword(new Gaps(set, reading)), postgresEnd, placeholder)
}

/** `startOf` and `endOf` find the literal behind the words; undefined where there is none. */
function redactAfter(
  sql: string,
  words: RegExp,
  startOf: (wordsEnd: number) => number | undefined,
  endOf: (sql: string, start: number) => number | undefined,
  placeholder: Placeholder,
): string {
  let redacted = ''
  let copied = 0
  words.lastIndex = 0
  while (words.test(sql)) {
    if (endsText(sql, words.lastIndex)) continue
    const start = startOf(words.lastIndex)
    if (start === undefined) continue
    const quote = quoteWithinText(sql, start)
    const end = quote === undefined ? endOf(sql, start) : endWithinText(sql, start, quote)
    if (end === undefined || EMPTY.test(sql.slice(start, end))) continue
    const written = writePlaceholder(placeholder, sql.slice(start, end))
    redacted += `${sql.slice(copied, start)}${quote ?? "'"}${written}${quote ?? "'"}`
    copied = words.lastIndex = end
  }
  return redacted + sql.slice(copied)
}

const EMPTY = /^(?:e|n|u&)?(?:''|"")$/i

/**
 * Whether the word is a value itself, as in `kind IN ('password', 'email')`. The quote
 * after it then begins no literal.
 */
function endsText(sql: string, wordEnd: number): boolean {
  return (
    /^'(?:[\s,;:)\]|=]|$)/.test(sql.slice(wordEnd, wordEnd + 2)) &&
    /(?:^|[\s(,=[|])'[\w .-]{0,60}$/.test(sql.slice(Math.max(0, wordEnd - 62), wordEnd))
  )
}

/**
 * Finds the literal in `PASSWORD 'x'`, `PASSWORD('x')`, `SET … TO 'x'` and `PASSWORD = 'x'`, the last also with
 * quotes and a cast. `PASSWORD='x'` without blanks is the parameter of a connection, which is redacted elsewhere.
 */
const afterPassword = (gaps: Gaps) => (wordEnd: number) => {
  COLUMN_END.lastIndex = wordEnd
  if (COLUMN_END.test(gaps.sql)) return gaps.end(COLUMN_END.lastIndex)
  const next = gaps.end(gaps.nextWord(wordEnd, /to\b/iy) ?? wordEnd)
  const character = gaps.sql[next]
  if (character !== '(' && character !== '=') return next
  const value = gaps.end(next + 1)
  return character === '(' || next > wordEnd || value > next + 1 ? value : undefined
}

const COLUMN_END = /(?:["`\]]\)?(?:::\w{1,30}\)?)?|\)?::\w{1,30}\)?) ?=/y

/** `IDENTIFIED [WITH plugin] BY [PASSWORD] 'x'`. */
const afterIdentified = (gaps: Gaps) => (wordEnd: number) => {
  const plugin = gaps.nextWord(wordEnd, /with|via/iy)
  const name = plugin === undefined ? wordEnd : gaps.nextWord(plugin, PLUGIN)
  const by = name && gaps.nextWord(name, /by|as|using/iy)
  return by && gaps.end(gaps.nextWord(by, /password/iy) ?? by)
}

const PLUGIN = new RegExp(`[^${BLANKS}/#]+`, 'y')

const LONGEST_COMMENT = 1_000 // many unclosed comments would otherwise each be read to the text's end

/** The blanks and comments between the words of a text. */
class Gaps {
  // By where a comment begins: a long row of comments that name passwords is followed only once.
  private readonly ends = new Map<number, number>()

  constructor(
    readonly sql: string,
    private readonly reading: SqlReading,
  ) {}

  /** The end of the gap that begins at `start`, or `start` itself. */
  end(start: number): number {
    const comments: number[] = []
    let at = start
    for (;;) {
      while (isSpace(this.sql.charCodeAt(at))) at++
      const next = this.ends.get(at) ?? this.commentEnd(at)
      if (next === at) break
      comments.push(at)
      at = next
    }
    for (const comment of comments) this.ends.set(comment, at)
    return at
  }

  /** The end of the word behind the gap at `start`; undefined when there is no gap, or another word. */
  nextWord(start: number, word: RegExp): number | undefined {
    word.lastIndex = this.end(start)
    return word.lastIndex > start && word.test(this.sql) ? word.lastIndex : undefined
  }

  private commentEnd(start: number): number {
    if (!isComment(this.sql, start)) return start
    const comment = this.sql.slice(start, start + LONGEST_COMMENT)
    if (comment.startsWith('/*') && !comment.includes('*/')) return start
    return start + Math.max(0, spanEnd(comment, 0, this.reading))
  }
}

const TEXT_QUOTE = /(?:''){1,4}(?=[^'\s;,)])|\\+["']/y

/** Returns how a quote is written in SQL that is itself within a literal: several times, or behind a backslash. */
export function quoteWithinText(sql: string, start: number): string | undefined {
  TEXT_QUOTE.lastIndex = start
  return TEXT_QUOTE.exec(sql)?.[0]
}

export function endWithinText(sql: string, start: number, quote: string): number {
  let end = sql.indexOf(quote, start + quote.length)
  while (end >= 0 && quote.startsWith("'") && sql.startsWith(quote, end + quote.length)) {
    end = sql.indexOf(quote, end + 2 * quote.length)
  }
  return end < 0 ? sql.length : end + quote.length
}

/** Returns the end of a password in MySQL. The old password, which may follow after REPLACE, is included. */
function mysqlEnd(sql: string, start: number): number | undefined {
  const end = mysqlTextEnd(sql, start)
  if (end === undefined) return undefined
  REPLACE.lastIndex = end
  return REPLACE.test(sql) ? (mysqlTextEnd(sql, REPLACE.lastIndex) ?? end) : end
}

const REPLACE = /\s+replace\s+/iy

/** In MySQL and ClickHouse a backslash always escapes. */
function mysqlTextEnd(sql: string, start: number): number | undefined {
  const quote = sql[start]
  if (quote !== "'" && quote !== '"') return undefined
  const end = quotedEnd(sql, start + 1, quote.charCodeAt(0), true)
  return end < 0 ? sql.length : end
}

/** In PostgreSQL a backslash is an ordinary character unless the literal begins with E. */
function postgresEnd(sql: string, start: number): number | undefined {
  PREFIX.lastIndex = start
  const first = PREFIX.test(sql) ? PREFIX.lastIndex : start
  if (!/['$e]/i.test(sql[first] ?? '')) return undefined
  let end = spanEnd(sql, first, POSTGRES)
  if (end === first) return undefined
  // A literal goes on in the next line when there is nothing but another one.
  for (NEXT_PIECE.lastIndex = end; end >= 0 && NEXT_PIECE.test(sql); NEXT_PIECE.lastIndex = end) {
    end = quotedEnd(sql, NEXT_PIECE.lastIndex, QUOTE, false)
  }
  return end < 0 ? sql.length : end
}

const PREFIX = /(?:U&|N)(?=')/iy
const NEXT_PIECE = /[^\S\n]*\n\s*'/y
const QUOTE = "'".charCodeAt(0)
