// What a Safe Run sends around a statement: the rows before it, read and locked, and the rows after it.

import type { ParsedDml } from './parse-dml'
import { tokenize } from './tokenize'

const CTID = 'ctid AS "__ketrel_ctid"' // the row's identity, taken out of the rows that are shown

/** Null when the rows before the change cannot be read. */
export function buildBeforeSelect(parsed: ParsedDml, { ctid }: { ctid: boolean }): string | null {
  const { kind, target, alias, where } = parsed
  if (!parsed.beforeSnapshot || !target || (kind !== 'update' && kind !== 'delete')) return null
  const rows = alias ?? target.sql
  return [
    'SELECT',
    ctid ? `${rows}.${CTID}, ${rows}.*` : `${rows}.*`,
    'FROM',
    ...(parsed.only ? ['ONLY'] : []),
    target.sql,
    ...(alias === undefined ? [] : ['AS', alias]),
    ...(where === undefined ? [] : ['WHERE', where]),
    'FOR UPDATE',
  ].join(' ')
}

/** Null when a RETURNING clause cannot be added, or is there already. */
export function withReturning(
  parsed: ParsedDml,
  { ctid, serverVersionNum = 0 }: { ctid: boolean; serverVersionNum?: number },
): string | null {
  const { kind, target, alias } = parsed
  if (parsed.hasReturning || !target || kind === 'cte' || kind === 'other') return null
  if (kind === 'merge' && serverVersionNum < 170_000) return null
  const last = tokenize(parsed.sql)?.at(-1)
  if (!last) return null
  const rows = kind === 'merge' || parsed.multiTable ? `${alias ?? target.sql}.` : ''
  const columns = ctid ? `${rows}*, ${rows}${CTID}` : `${rows}*`
  // Cut at the last token, since the clause would vanish in a comment behind it.
  return `${parsed.sql.slice(0, last.end)} RETURNING ${columns}`
}
