// A change of a table waits until nobody uses it, by itself for hours, and everybody else waits behind it, readers too.
// So it gives up after a while, and says for whom it waited.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { MysqlSession } from './session'

const WAIT_SECONDS = 5
const WAITED_IN_VAIN = 1205

export async function givingUpSoon<Outcome>(
  session: MysqlSession,
  change: () => Promise<Outcome>,
): Promise<Outcome> {
  const { rows } = await session.run('SELECT @@SESSION.lock_wait_timeout')
  await session.run(`SET SESSION lock_wait_timeout = ${WAIT_SECONDS}`)
  try {
    return await change()
  } catch (error) {
    if (errorInfoOf(error)?.errno !== WAITED_IN_VAIN) throw error
    throw new Error(await whoIsBusy(session), { cause: error })
  } finally {
    const restored = `SET SESSION lock_wait_timeout = ${Number(rows[0]?.[0])}`
    await session.run(restored).catch(() => {}) // a lost connection took it along
  }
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
