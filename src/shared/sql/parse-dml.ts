// Which table does an INSERT, UPDATE, DELETE or MERGE change, and which of its rows? Read just far
// enough to show a Safe Run's rows before and after the change.

import { splitSqlStatements } from './split-statements'
import { tokenize } from './tokenize'
import type { DmlToken } from './tokenize'

export interface DmlTarget {
  readonly table: string // as written, with its quotes
  readonly schema?: string
  readonly sql: string
}

export interface ParsedDml {
  readonly kind: 'insert' | 'update' | 'delete' | 'merge' | 'cte' | 'other'
  readonly sql: string
  readonly only: boolean
  readonly hasReturning: boolean
  readonly multiTable: boolean // it reads another relation
  readonly beforeSnapshot: boolean // `buildBeforeSelect` can read the rows before the change
  readonly overwrites: boolean // an INSERT that updates the rows which are there already
  readonly target?: DmlTarget
  readonly alias?: string
  readonly where?: string
  readonly reason?: string // why it is not analysed, or why the rows before it cannot be read
}

export function parseDml(input: string): ParsedDml {
  const other = (sql: string, reason: string) => ({ ...unparsed, sql, reason })
  const [sql, ...more] = splitSqlStatements(input)
  if (sql === undefined) return other(input.trim(), 'empty statement')
  if (more.length > 0) return other(input.trim(), 'more than one statement')
  const tokens = tokenize(sql)
  const [first] = tokens ?? []
  if (!tokens || !first) return other(sql, 'could not tokenize the statement')
  // A lone carriage return ends a comment for the server, and a second statement may follow.
  if (tokens.some(({ lower, depth }) => lower === ';' && depth === 0)) {
    return other(sql, 'more than one statement')
  }
  if (first.type !== 'word') return other(sql, 'not a data-changing statement')
  switch (first.lower) {
    case 'with':
      return {
        ...unparsed,
        kind: 'cte',
        sql,
        reason: 'WITH (common table expressions) are not analysed',
      }
    case 'insert':
    case 'update':
    case 'delete':
    case 'merge':
      return parseKind(first.lower, tokens, sql)
    default:
      return other(sql, 'not an INSERT, UPDATE, DELETE or MERGE')
  }
}

const unparsed: Omit<ParsedDml, 'sql'> = {
  kind: 'other',
  only: false,
  hasReturning: false,
  multiTable: false,
  beforeSnapshot: false,
  overwrites: false,
}

type DmlKind = 'insert' | 'update' | 'delete' | 'merge'

function parseKind(kind: DmlKind, tokens: DmlToken[], sql: string): ParsedDml {
  const isWord = (index: number, word: string) => isWordToken(tokens[index], word)
  let parsed: ParsedDml = { ...unparsed, kind, sql }
  let i = 1
  const preposition = { insert: 'into', merge: 'into', delete: 'from', update: undefined }[kind]
  if (preposition !== undefined && !isWord(i++, preposition)) {
    const after = kind === 'delete' ? 'DELETE' : kind
    return { ...parsed, reason: `expected ${preposition.toUpperCase()} after ${after}` }
  }
  if (kind !== 'insert' && isWord(i, 'only')) {
    parsed = { ...parsed, only: true }
    i++
  }
  const named = readTarget(tokens, i, sql)
  if (!named) return { ...parsed, reason: 'could not read the target table' }
  parsed = { ...parsed, target: named.target }
  i = named.next
  if (kind !== 'insert' && tokens[i]?.text === '*') i++
  const aliased = readAlias(tokens, i, kind === 'insert')
  if (!aliased) return { ...parsed, reason: 'could not read the table alias' }
  if (aliased.alias !== undefined) parsed = { ...parsed, alias: aliased.alias }
  i = aliased.next
  const returning = findTop(tokens, i, 'returning')
  parsed = { ...parsed, hasReturning: returning >= 0 }

  if (kind === 'insert') {
    const conflict = findTop(tokens, i, 'conflict')
    const overwrites = conflict >= 0 && findTop(tokens, conflict, 'update') >= 0
    return { ...parsed, overwrites, reason: 'INSERT has no rows to capture before it runs' }
  }
  if (kind === 'merge') {
    return { ...parsed, multiTable: true, reason: 'MERGE reads a second relation' }
  }
  if (kind === 'update' && !isWord(i, 'set')) {
    return { ...parsed, reason: 'expected SET after the table name' }
  }
  if (findTop(tokens, i, kind === 'update' ? 'from' : 'using') >= 0) {
    const reason =
      kind === 'update' ? 'UPDATE … FROM joins other tables' : 'DELETE … USING joins other tables'
    parsed = { ...parsed, multiTable: true, reason }
  }
  const where = findTop(tokens, i, 'where')
  if (where >= 0) {
    const last = returning > where ? returning - 1 : tokens.length - 1
    // Up to the last token: a comment behind it would swallow what is added to the condition.
    const condition = sql.slice(tokens[where]!.end, tokens[last]!.end).trim()
    if (condition === '') return { ...parsed, reason: 'empty WHERE clause' }
    if (isWord(where + 1, 'current') && isWord(where + 2, 'of')) {
      return { ...parsed, reason: 'WHERE CURRENT OF refers to a cursor' }
    }
    parsed = { ...parsed, where: condition }
  }
  return { ...parsed, beforeSnapshot: !parsed.multiTable }
}

/** The table named at token `i`. No blank may stand before a dot of its name. */
export function readTarget(
  tokens: readonly DmlToken[],
  i: number,
  sql: string,
): { target: DmlTarget; next: number } | null {
  const first = tokens[i]
  if (!isName(first)) return null
  const parts = [first]
  let next = i + 1
  for (;;) {
    const [dot, name] = [tokens[next], tokens[next + 1]]
    if (dot?.text !== '.' || dot.start !== parts.at(-1)!.end || !isName(name)) break
    parts.push(name)
    next += 2
  }
  if (parts.length > 2) return null
  const last = parts.at(-1)!
  const target = { table: last.text, sql: sql.slice(first.start, last.end) }
  return { target: last === first ? target : { ...target, schema: first.text }, next }
}

const NOT_ALIAS = new Set([
  'set',
  'using',
  'where',
  'returning',
  'values',
  'select',
  'default',
  'overriding',
  'on',
  'table',
  'with',
  'from',
])

/** The alias at token `i`, if there is one; null when AS is not followed by a name. */
export function readAlias(
  tokens: readonly DmlToken[],
  i: number,
  requireAs: boolean,
): { alias?: string; next: number } | null {
  const token = tokens[i]
  if (isWordToken(token, 'as')) {
    const name = tokens[i + 1]
    return isName(name) ? { alias: name.text, next: i + 2 } : null
  }
  if (requireAs || !isName(token) || NOT_ALIAS.has(token.lower)) return { next: i }
  return { alias: token.text, next: i + 1 }
}

/** The first such word outside all parentheses, or -1. The FROM of IS DISTINCT FROM is none. */
export function findTop(tokens: readonly DmlToken[], from: number, word: string): number {
  return tokens.findIndex(
    (token, index) =>
      index >= from &&
      token.depth === 0 &&
      isWordToken(token, word) &&
      !(word === 'from' && isWordToken(tokens[index - 1], 'distinct')),
  )
}

function isName(token: DmlToken | undefined): token is DmlToken {
  return token?.type === 'word' || token?.type === 'qident'
}

function isWordToken(token: DmlToken | undefined, word: string): boolean {
  return token?.type === 'word' && token.lower === word
}
