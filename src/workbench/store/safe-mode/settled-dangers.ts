// Which dangers of a text need no question of safe mode? A migration check names them above its tick, or knows the table
// so well that it can rule them out. Nobody is then asked a second time for the same reason.

import { engineCaps } from '../../../shared/engines/engine-caps'
import { dangersOfSql, type Danger } from '../../../shared/sql/dangers-of-sql'
import { splitSqlStatements } from '../../../shared/sql/split-statements'

export interface SettledDanger {
  readonly statement: number // as people count them, from 1
  readonly danger: Danger
}

const settledBySql = new Map<string, readonly SettledDanger[]>()

/** Returns a function that takes it back. */
export function settleDangers(sql: string, dangers: readonly SettledDanger[]): () => void {
  settledBySql.set(sql, dangers)
  return () => {
    if (settledBySql.get(sql) === dangers) settledBySql.delete(sql)
  }
}

/** Whether the text was checked, and none of its dangers is left to ask about. */
export function isSettled(sql: string, engine: string | null | undefined): boolean {
  return settledBySql.has(sql) && openDangers(sql, engine).length === 0
}

/** Returns the dangers of the text that are not settled, each once. */
export function openDangers(sql: string, engine: string | null | undefined): Danger[] {
  if (!engineCaps(engine).sql) return []
  const settled = settledBySql.get(sql) ?? []
  const statements = splitSqlStatements(sql, engine)
  const isSettledAt = (danger: Danger, index: number): boolean =>
    settled.some((one) => one.danger === danger && one.statement === index + 1) ||
    (danger === 'dropDefault' &&
      makesWay(statements[index]!, statements[index + 1]) &&
      isSettledAt('newType', index + 1))
  const open = statements.flatMap((statement, index) =>
    dangersOfSql(statement, engine).filter((danger) => !isSettledAt(danger, index)),
  )
  return [...new Set(open)]
}

/** Whether a default is only dropped because the next statement changes the type of its column. */
function makesWay(statement: string, next = ''): boolean {
  const column = /^([^,]+\s)DROP DEFAULT$/i.exec(statement.trim())?.[1]
  return (
    column !== undefined &&
    next.trim().startsWith(column) &&
    /^(?:SET DATA )?TYPE\s/i.test(next.trim().slice(column.length))
  )
}
