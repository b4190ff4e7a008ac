// The tokens of a SQL text as its server tells them apart, to see whether a new layout still says the same.
// Blanks do not count, except where a server reads something else without them.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { SqlPieces } from '../../shared/sql/sql-pieces'
import { isDigit, isExecutedComment, sqlReading } from '../../shared/sql/sql-reading'

export interface LayoutToken {
  readonly kind: 'word' | 'quoted' | 'comment' | 'other'
  readonly text: string
  readonly start: number
  readonly gap: string // the blanks before it
}

/** Undefined when something never closes. */
export function layoutTokens(sql: string, engine: ConnectionEngine): LayoutToken[] | undefined {
  const reading = sqlReading(engine)
  const pieces = new SqlPieces(sql, reading)
  const tokens: LayoutToken[] = []
  let gapStart = 0
  while (pieces.nextBehindBlanks()) {
    const { kind, start } = pieces
    if (pieces.isOpen) return undefined
    if (kind === 'other') {
      const isNumber = isDigit(sql.charCodeAt(start)) || startsFraction(start)
      pieces.end = isNumber ? numberEnd(sql, start) : start + operatorLength(sql, start, engine)
    }
    tokens.push({
      kind: kind === 'comment' && isExecutedComment(sql, start, reading) ? 'quoted' : kind,
      text: sql.slice(start, pieces.end),
      start,
      gap: sql.slice(gapStart, start),
    })
    gapStart = pieces.end
  }
  return tokens

  /** Whether the point begins a number, as in .5. After a value it selects a part instead, as in t.1. */
  function startsFraction(at: number): boolean {
    if (sql[at] !== '.' || !isDigit(sql.charCodeAt(at + 1))) return false
    const mayPart = engine === 'clickhouse' || at === gapStart // where blanks may stand between
    return !(mayPart && endsValue(tokens.at(-1)))
  }
}

function endsValue(token: LayoutToken | undefined): boolean {
  return token !== undefined && (/^[\w)\]"`$]/.test(token.text) || token.kind === 'word')
}

export function saysTheSame(
  before: readonly LayoutToken[],
  after: readonly LayoutToken[],
  engine: ConnectionEngine,
): boolean {
  return (
    before.length === after.length &&
    before.every((token, index) => {
      const other = after[index]!
      return textOf(token) === textOf(other) && gapOf(before, index) === gapOf(after, index)
    })
  )

  /** Returns what matters of the blanks before a token. */
  function gapOf(tokens: readonly LayoutToken[], index: number): string {
    const { kind, text, gap } = tokens[index]!
    const previous = tokens[index - 1]
    if (previous === undefined) return ''
    // Two strings become one only when a line break separates them.
    if (kind === 'quoted' && previous.kind === 'quoted') {
      return gap === '' ? 'none' : /\n/.test(gap) ? 'line' : 'blank'
    }
    const isGlued = gap === '' && previous.kind !== 'comment'
    if (kind === 'quoted') {
      return String(
        isGlued && (STRING_PREFIX.test(previous.text) || beginsVariable(tokens, index - 1)),
      )
    }
    if (kind === 'word') return String(isGlued && beginsVariable(tokens, index - 1))
    // MySQL takes count( for its function and count ( for a name.
    return String(engine === 'mysql' && text === '(' && isGlued && MYSQL_CALLS.test(previous.text))
  }
}

/** n'x' is another thing than n 'x'. */
const STRING_PREFIX = /^(?:[a-z]|&)$/i

/** Whether the token is the sign that begins :name, @name or $name. A colon after a value separates instead. */
function beginsVariable(tokens: readonly LayoutToken[], index: number): boolean {
  const { text, gap } = tokens[index]!
  if (text === ':') return !(gap === '' && endsValue(tokens[index - 1]))
  return text === '@' || text === '@@' || text === '$'
}

function textOf({ kind, text }: LayoutToken): string {
  if (kind === 'word') return text.toLowerCase()
  return kind === 'comment' ? text.replace(/\s+/g, ' ').trim() : text
}

const MYSQL_CALLS =
  /^(?:adddate|bit_and|bit_or|bit_xor|cast|count|curdate|curtime|date_add|date_sub|extract|group_concat|max|mid|min|now|position|session_user|std|stddev|stddev_pop|stddev_samp|subdate|substr|substring|sum|sysdate|system_user|trim|variance|var_pop|var_samp)$/i

function numberEnd(sql: string, start: number): number {
  NUMBER.lastIndex = start
  return start + NUMBER.exec(sql)![0].length
}

const NUMBER = /0x[\da-f_]+|\.?\d[\d_]*(?:\.(?!\.)[\d_]*)?(?:e[+-]?\d+)?\w*/iy

function operatorLength(sql: string, start: number, engine: ConnectionEngine): number {
  const found = /^(?:::|:=|\.\.|@@)/.exec(sql.slice(start, start + 2))
  if (found && !(found[0] === '@@' && isPostgresLike(engine))) return found[0].length
  if (!isPostgresLike(engine)) {
    OPERATOR.lastIndex = start
    return OPERATOR.exec(sql)?.[0].length ?? 1
  }
  let run = ''
  while (OPERATOR_CHARS.includes(sql[start + run.length] || ' ')) {
    if (/^(?:--|\/\*)/.test(sql.slice(start + run.length, start + run.length + 2))) break
    run += sql[start + run.length]
  }
  // a*-1 multiplies, but @- is an operator.
  while (run.length > 1 && /[+-]$/.test(run) && !/[~!@#%^&|`?]/.test(run)) run = run.slice(0, -1)
  return Math.max(1, run.length)
}

const isPostgresLike = (engine: ConnectionEngine) => engine === 'postgres' || engine === 'duckdb'
const OPERATOR_CHARS = '+-*/<>=~!@#%^&|`?'
const OPERATOR = /->>|<=>|->|<<|>>|<=|>=|<>|!=|==|=>|\|\||&&/y
