// What a Safe Run sends around a statement: the rows before it, read and locked, and the rows after it.

import { POSTGRES_DIALECT as POSTGRES } from '../engines/sql-dialect'
import type { ParsedDml } from './parse-dml'
import { tokenize } from './tokenize'

const OLD = '"__ketrel_old"'
const CTID = 'ctid AS "__ketrel_ctid"' // the row's identity, taken out of the rows that are shown

interface Wanted {
  readonly ctid: boolean
  readonly columns?: readonly string[] | undefined // instead of all, which not every account may read
}

/** Returns the SELECT that reads and locks the rows before the change; null when they cannot be read. */
export function buildBeforeSelect(parsed: ParsedDml, { ctid, columns }: Wanted): string | null {
  const { kind, target, alias, where } = parsed
  if (
    !parsed.beforeSnapshot ||
    !target ||
    columns?.length === 0 ||
    (kind !== 'update' && kind !== 'delete')
  )
    return null
  const rows = `${alias ?? target.sql}.`
  return [
    'SELECT',
    ctid ? `${rows}${CTID}, ${listOf(rows, columns)}` : listOf(rows, columns),
    'FROM',
    ...(parsed.only ? ['ONLY'] : []),
    target.sql,
    ...(alias === undefined ? [] : ['AS', alias]),
    ...(where === undefined ? [] : ['WHERE', where]),
    'FOR UPDATE',
  ].join(' ')
}

/** Returns the statement with a RETURNING clause; null when none can be added, or one is there already. */
export function withReturning(
  parsed: ParsedDml,
  { ctid, columns, serverVersionNum = 0 }: Wanted & { serverVersionNum?: number },
): string | null {
  const { kind, target, alias } = parsed
  if (parsed.hasReturning || !target || kind === 'cte' || kind === 'other') return null
  if (columns?.length === 0) return null
  if (kind === 'merge' && serverVersionNum < 170_000) return null
  const last = tokenize(parsed.sql)?.at(-1)
  if (!last) return null
  const end = `${parsed.sql.slice(0, last.end)} RETURNING`
  if (returnsOverwritten(parsed, serverVersionNum)) {
    return `${end} WITH (OLD AS ${OLD}) ${listOf('', columns)}, ${listOf(`${OLD}.`, columns)}`
  }
  const rows = kind === 'merge' || parsed.multiTable ? `${alias ?? target.sql}.` : ''
  const returned = ctid ? `${listOf(rows, columns)}, ${rows}${CTID}` : listOf(rows, columns)
  // Cut at the last token, since the clause would vanish in a comment behind it.
  return `${end} ${returned}`
}

function listOf(rows: string, columns: readonly string[] | undefined): string {
  return columns?.map((name) => `${rows}${POSTGRES.quoteIdent(name)}`).join(', ') ?? `${rows}*`
}

/** Whether `withReturning` asks for each row twice: as it is now, and as it was, empty for a new one. */
export function returnsOverwritten(
  { overwrites, hasReturning }: ParsedDml,
  serverVersionNum: number,
): boolean {
  return overwrites && !hasReturning && serverVersionNum >= 180_000
}
