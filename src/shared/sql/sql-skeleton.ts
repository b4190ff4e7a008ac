// Reduces a statement to a skeleton, in which nothing only looks like a keyword: comments, strings and
// quoted names become fixed marks. Every test for the words of a statement is made on this text.

import {
  isComment,
  isExecutedComment,
  isDigit,
  sqlReading,
  withPlainBlanks,
  wordEnd,
} from './sql-reading'
import type { SqlReading } from './sql-reading'
import { SqlPieces } from './sql-pieces'

/**
 * Lower-case, with single blanks. A string becomes '', a quoted name "_"; names in backquotes stay.
 * Without an engine the statement is read as PostgreSQL does.
 */
export function sqlSkeleton(sql: string, engine?: string | null): string {
  return skeletonOf(sql, sqlReading(engine))
}

/** Returns the skeleton with the text of quoted names left in it, so that a name can be found in quotes too. */
export function sqlSkeletonWithNames(sql: string, engine?: string | null): string {
  return skeletonOf(sql, sqlReading(engine), 'kept')
}

/** The same for what a session does: content that MySQL runs of a comment stands there as ordinary code. */
export function runSkeletonWithNames(sql: string, engine?: string | null): string {
  const reading = sqlReading(engine)
  const skeleton = skeletonOf(sql, reading, 'kept')
  if (!skeleton.includes(EXECUTED_COMMENT)) return skeleton
  return skeletonOf(openExecutedComments(sql, reading), reading, 'kept')
}

/**
 * Returns all skeletons that a verdict must hold for. PostgreSQL ends a line comment at a lone carriage
 * return, other engines and most editors do not: then each reading counts, and what follows may be a
 * statement of its own. The same goes for a comment whose content MySQL runs, but an older version skips.
 */
export function skeletonsToJudge(sql: string, engine?: string | null): string[] {
  return readingsOf(sql, engine).flatMap(withinSetStatement)
}

/**
 * MariaDB runs the statement behind `SET STATEMENT … FOR`, so that one is judged. The values of the settings may call
 * functions, as those of a SELECT do.
 */
function withinSetStatement(skeleton: string): string[] {
  const parts = partsOfSetStatement(skeleton)
  return parts ? [...withinSetStatement(parts.statement), `select ${parts.settings}`] : [skeleton]
}

/** Undefined for any other statement. */
export function partsOfSetStatement(
  skeleton: string,
): { readonly settings: string; readonly statement: string } | undefined {
  if (!skeleton.startsWith(SET_STATEMENT)) return undefined
  let depth = 0 // a value may have a FOR of its own: substring(a for 2)
  for (const { 0: mark, index } of skeleton.matchAll(/[()]|\bfor\b/g)) {
    if (mark === '(') depth++
    else if (mark === ')') depth--
    else if (depth === 0) {
      const settings = skeleton.slice(SET_STATEMENT.length, index).trim()
      return { settings, statement: skeleton.slice(index + mark.length).trim() }
    }
  }
  return undefined
}

const SET_STATEMENT = 'set statement '

function readingsOf(sql: string, engine?: string | null): string[] {
  const reading = sqlReading(engine)
  const usual = readingsAs(sql, reading)
  if ((engine ?? 'postgres') !== 'postgres' || !sql.includes("\\'")) return usual
  // PostgreSQL can be told to take the backslash for an escape, and not every connection is asked.
  const backslashes = reading.backslashes === '' ? "'" : ''
  return [...usual, ...readingsAs(sql, { ...reading, backslashes }).flatMap(statementsOf)]
}

function readingsAs(sql: string, reading: SqlReading): string[] {
  const first = skeletonOf(sql, reading)
  if (first.includes(EXECUTED_COMMENT)) {
    return [first, ...statementsOf(skeletonOf(openExecutedComments(sql, reading), reading))]
  }
  if (!reading.carriageReturnEndsComment || !/\r(?!\n)/.test(sql)) return [first]
  const other = skeletonOf(sql, { ...reading, carriageReturnEndsComment: false })
  if (other === first) return [first]
  return [other, ...statementsOf(first)]
}

function statementsOf(skeleton: string): string[] {
  const statements = skeleton.split(';').map((statement) => statement.trim())
  return statements.filter((statement) => statement !== '')
}

/** Returns the text with the content of such comments as ordinary code: blanks replace the marks around it. */
function openExecutedComments(sql: string, reading: SqlReading): string {
  const pieces = new SqlPieces(sql, reading)
  let out = ''
  while (pieces.next()) {
    const { kind, start } = pieces
    const mark =
      kind === 'comment' && isExecutedComment(sql, start, reading)
        ? /^\/\*M?!\d*/.exec(sql.slice(start, start + 12))
        : kind === 'other' && sql.startsWith('*/', start) && ['*/']
    if (mark) pieces.end = start + mark[0]!.length
    out += mark ? ' ' : sql.slice(start, pieces.end)
  }
  return out
}

/**
 * Whether `second` is found behind the first place where `first` is. Both in one pattern, with
 * anything between them, would take quadratic time on a text that repeats the first.
 */
export function hasInOrder(skeleton: string, first: RegExp, second: RegExp): boolean {
  const index = skeleton.search(first)
  return index >= 0 && second.test(skeleton.slice(index))
}

/** Stands in a skeleton for a comment whose content MySQL runs. */
export const EXECUTED_COMMENT = '/*!*/'

/** What becomes of a quoted name. `unquoted`: a plain one stands there like any other word. */
export type QuotedNames = 'hidden' | 'kept' | 'unquoted'

export function skeletonOf(
  sql: string,
  reading: SqlReading,
  names: QuotedNames = 'hidden',
): string {
  sql = withPlainBlanks(sql, reading)
  let out = ''
  let copied = 0 // up to here the text is in `out`
  const pieces = new SqlPieces(sql, reading)
  while (pieces.next()) {
    const { kind, start, end } = pieces
    if (kind === 'word') continue
    if (kind !== 'other') {
      const mark = markOf(sql, start, end, reading, names)
      if (mark === undefined) continue
      out += sql.slice(copied, start) + mark
      copied = end
    } else if (isDigit(sql.charCodeAt(start))) {
      while (isDigit(sql.charCodeAt(pieces.end))) pieces.end++
      // 1.5INTO and 1e5INTO are a number and a word to MySQL and to older PostgreSQL.
      const next = sql[pieces.end] ?? ''
      const rest = /[a-z]/i.test(next) && sql.slice(pieces.end, wordEnd(sql, pieces.end))
      const word = rest && /^(e\d+)?[a-z]+$/i.exec(rest)
      if (word) pieces.end = separate(pieces.end + (word[1]?.length ?? 0))
    } else if (reading.executedComments && sql.startsWith('\\N', start)) {
      pieces.end = separate(start + 2) // \N is NULL, and \NINTO that and a word
    }
  }
  out += sql.slice(copied)
  return out.replace(MORE_THAN_A_BLANK, ' ').trim().toLowerCase()

  function separate(end: number): number {
    out += sql.slice(copied, end) + ' '
    copied = end
    return end
  }
}

// Most blanks stand alone and stay, which is several times faster than to write each anew.
const MORE_THAN_A_BLANK = / \s+|[^\S ]\s*/g

function markOf(
  sql: string,
  start: number,
  end: number,
  reading: SqlReading,
  names: QuotedNames,
): string | undefined {
  if (isComment(sql, start)) {
    return isExecutedComment(sql, start, reading) ? EXECUTED_COMMENT : ' '
  }
  if (names === 'unquoted' && '"`['.includes(sql[start]!)) {
    const name = sql.slice(start + 1, end - 1)
    return /^[a-z_][\w$]*$/i.test(name) ? ` ${name} ` : '"_"'
  }
  switch (sql[start]) {
    case "'":
      return "''"
    case '$':
      return " '' "
    case '`':
      return undefined
    case '"':
    case '[':
      return names === 'kept' ? undefined : '"_"'
    default:
      return `${sql[start]}''`
  }
}

/** MariaDB runs such blocks outside a routine too. An ordinary BEGIN only begins a transaction. */
export const MARIADB_BLOCK = /^(?:begin not atomic|case|for|if|loop|repeat|while)\b/

/** Splits the skeleton of a block into its statements and the conditions between them. */
export function statementsOfBlock(skeleton: string): string[] {
  const steps = skeleton.split(/; ?|\b(?:begin(?: not atomic)?|then|else|loop|repeat|do) /)
  // A condition without its IF or WHILE: with it, it would pass for another block.
  return steps.map((step) => step.trim().replace(MARIADB_BLOCK, '').trim())
}

/** The first keyword of the statement that runs, or the empty text. */
export function leadingKeyword(sql: string, engine?: string | null): string {
  return skeletonKeyword(withinSetStatement(sqlSkeleton(sql, engine))[0]!)
}

export function skeletonKeyword(skeleton: string): string {
  return /^(?:\(+\s*)?([a-z]+)/.exec(skeleton)?.[1] ?? ''
}

// A parenthesis may also open the statement that is explained.
const explainPrefix =
  /^explain\s*(?:\((?![\s(]*(?:select|with|values|table)\b)[^)]*\)\s*|(?:analy[sz]e|verbose)\s+){0,20}/

/** The skeleton of the statement that an EXPLAIN explains; any other skeleton as it is. */
export function explainTarget(skeleton: string): string {
  return skeleton.replace(explainPrefix, '')
}

/** Whether an EXPLAIN runs its statement. An option in quotes may be ANALYZE, so it counts as such. */
export function explainAnalyzes(skeleton: string): boolean {
  const options = explainPrefix.exec(skeleton)?.[0] ?? ''
  return /\banaly[sz]e\b(?!\s*(?:false|off|0)\b)|"_"/.test(options)
}
