// May a change of a table begin? By itself it waits for hours until nobody uses the table, and everybody else waits
// behind it, readers too. So the table is tried first, and the user reads for whom it would wait. The change itself has
// no such limit: it needs the table alone again at its end, and would throw away all its work.

import { errorInfoOf } from '../../shared/errors/error-info'
import { assertNotCancelled } from '../statement-refusals'
import type { MysqlSession } from './session'

const WAIT_SECONDS = 5
const WAITED_IN_VAIN = 1205

/** Finds the table in our own statements. */
const CHANGED_TABLE = /^ALTER TABLE ((?:`(?:[^`]|``)*`\.)?`(?:[^`]|``)*`) /

export async function assertTableIsFree(session: MysqlSession, sql: string): Promise<void> {
  const [, table] = CHANGED_TABLE.exec(sql) ?? []
  if (table === undefined) return
  const { rows } = await session.run('SELECT @@SESSION.lock_wait_timeout')
  await session.run(`SET SESSION lock_wait_timeout = ${WAIT_SECONDS}`)
  // The server waits for the table before it notices that the new name is taken. So it always refuses this, and keeps
  // no lock that a broken connection could leave behind, as LOCK TABLES would.
  const refusal: unknown = await session
    .run(`RENAME TABLE ${table} TO ${table}`)
    .catch((error: unknown) => error)
  const restored = `SET SESSION lock_wait_timeout = ${Number(rows[0]?.[0])}`
  await session.run(restored).catch(() => {}) // a lost connection took it along
  assertNotCancelled(session)
  if (errorInfoOf(refusal)?.errno !== WAITED_IN_VAIN) return
  throw new Error(await whoIsBusy(session), { cause: refusal })
}

/** Most servers do not tell who uses which table, but it is rarely another than the oldest transaction. */
async function whoIsBusy(session: MysqlSession): Promise<string> {
  const { rows } = await session.run(OLDEST_TRANSACTION).catch(() => ({ rows: [] }))
  const [user, since] = rows[0] ?? []
  const oldest = user
    ? `. The oldest open transaction is that of ${user as string} since ${since as string}`
    : ''
  return `The table is in use by another session${oldest}`
}

const OLDEST_TRANSACTION = `
  SELECT CONCAT(p.user, '@', SUBSTRING_INDEX(p.host, ':', 1)), DATE_FORMAT(t.trx_started, '%H:%i')
  FROM information_schema.innodb_trx t JOIN information_schema.processlist p ON p.id = t.trx_mysql_thread_id
  WHERE p.id <> CONNECTION_ID() ORDER BY t.trx_started LIMIT 1`
