// What is left of a statement when nothing in it can only look like a keyword: comments, strings and
// quoted names become fixed marks. Every test on the words of a statement is made on this text.

import {
  isComment,
  isExecutedComment,
  isDigit,
  isWordStart,
  spanEnd,
  sqlReading,
  wordEnd,
} from './sql-reading'
import type { SqlReading } from './sql-reading'

/**
 * Lower-case, with single blanks. A string becomes '', a quoted name "_"; names in backquotes stay.
 * Without an engine the statement is read as PostgreSQL does.
 */
export function sqlSkeleton(sql: string, engine?: string | null): string {
  return skeletonOf(sql, sqlReading(engine))
}

/** The skeleton with the text of quoted names left in it, for finding one that is spelled so. */
export function sqlSkeletonWithNames(sql: string, engine?: string | null): string {
  return skeletonOf(sql, sqlReading(engine), true)
}

/**
 * All that a verdict must hold for. PostgreSQL ends a line comment at a lone carriage return, other
 * engines and most editors do not: then each reading counts, and what follows may be a statement of
 * its own.
 */
export function skeletonsToJudge(sql: string, engine?: string | null): string[] {
  const reading = sqlReading(engine)
  const first = skeletonOf(sql, reading)
  if (!reading.carriageReturnEndsComment || !/\r(?!\n)/.test(sql)) return [first]
  const other = skeletonOf(sql, { ...reading, carriageReturnEndsComment: false })
  if (other === first) return [first]
  const statements = first.split(';').map((statement) => statement.trim())
  return [other, ...statements.filter((statement) => statement !== '')]
}

/**
 * Whether `second` is found behind the first place where `first` is. Both in one pattern, with
 * anything between them, would take quadratic time on a text that repeats the first.
 */
export function hasInOrder(skeleton: string, first: RegExp, second: RegExp): boolean {
  const index = skeleton.search(first)
  return index >= 0 && second.test(skeleton.slice(index))
}

/** Marks what MySQL runs although it stands in a comment. */
export const EXECUTED_COMMENT = '/*!*/'

export function skeletonOf(sql: string, reading: SqlReading, keepNames = false): string {
  if (reading.wideBlanks) sql = sql.replace(wideBlanks, ' ')
  let out = ''
  let copied = 0 // up to here the text is in `out`
  let i = 0
  while (i < sql.length) {
    const code = sql.charCodeAt(i)
    const end = spanEnd(sql, i, reading)
    if (end !== i) {
      const next = end < 0 ? sql.length : end
      const mark = markOf(sql, i, next, reading, keepNames)
      if (mark !== undefined) {
        out += sql.slice(copied, i) + mark
        copied = next
      }
      i = next
    } else if (isWordStart(code)) i = wordEnd(sql, i)
    else if (isDigit(code)) {
      while (isDigit(sql.charCodeAt(i))) i++
      // 1.5INTO is a number and a word to MySQL and to older PostgreSQL.
      if (/[a-z]/i.test(sql[i] ?? '') && /^[a-z]+$/i.test(sql.slice(i, wordEnd(sql, i)))) {
        out += sql.slice(copied, i) + ' '
        copied = i
      }
    } else i++
  }
  out += sql.slice(copied)
  return out.replace(/\s+/g, ' ').trim().toLowerCase()
}

const wideBlanks = /[\u00a0\u2000-\u200b\u202f\u205f\u2060\u3000\ufeff]/g

function markOf(
  sql: string,
  start: number,
  end: number,
  reading: SqlReading,
  keepNames: boolean,
): string | undefined {
  if (isComment(sql, start)) {
    return isExecutedComment(sql, start, reading) ? EXECUTED_COMMENT : ' '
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
      return keepNames ? undefined : '"_"'
    default:
      return `${sql[start]}''`
  }
}

/** The first keyword, or the empty text. */
export function leadingKeyword(sql: string, engine?: string | null): string {
  return skeletonKeyword(sqlSkeleton(sql, engine))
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
