// Which rows does ROW_COUNT() count? To the server those of the statement right before, which may be one of
// ours, such as the read of its warnings. Then the user's statement gets its number from a variable.

import type { ColumnMeta } from '../../shared/results/query-result'
import { spanEnd, sqlReading } from '../../shared/sql/sql-reading'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import type { MysqlSession } from './session'

const VARIABLE = '@`ROW_COUNT()`'

// Within a stored routine or a block the function counts the rows of a statement in there.
const ASKS_BY_ITSELF = /^(?:select|with|values|set|do|insert|replace|update|delete|call)$/

export interface CountedSql {
  readonly sql: string
  /** The user reads the function's name above a column, as always. */
  readonly withNames: (columns: ColumnMeta[]) => ColumnMeta[]
}

export async function withRowCount(session: MysqlSession, sql: string): Promise<CountedSql> {
  const asIs = { sql, withNames: (columns: ColumnMeta[]) => columns }
  const count = session.lostRowCount
  if (count === undefined || !/\brow_count\b/i.test(sql)) return asIs
  if (!ASKS_BY_ITSELF.test(leadingKeyword(sql, 'mysql'))) return asIs
  const backslashes = session.backslashEscapes ? {} : { backslashes: '' }
  const reading = { ...sqlReading('mysql'), ...backslashes }
  const pieces: string[] = []
  let copied = 0
  let written = ''
  const next = /['"`#/-]|\brow_count\s*\(\s*\)/gi
  for (let found = next.exec(sql); found; found = next.exec(sql)) {
    const [token] = found
    if (token.length === 1) {
      const end = spanEnd(sql, found.index, reading)
      next.lastIndex = end < 0 ? sql.length : Math.max(end, next.lastIndex)
      continue
    }
    written ||= token
    pieces.push(sql.slice(copied, found.index), VARIABLE)
    copied = next.lastIndex
  }
  if (pieces.length === 0) return asIs
  await session.run(`SET ${VARIABLE} = ${count}`)
  return {
    sql: [...pieces, sql.slice(copied)].join(''),
    withNames: (columns) =>
      columns.map((column) => ({ ...column, name: column.name.replaceAll(VARIABLE, written) })),
  }
}
