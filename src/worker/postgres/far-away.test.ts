// On a distant server every way there and back is felt, and the rows of a commit stay locked for as long.

import { expect, test } from 'vitest'
import { startRelay } from '../../../tests/support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import { PostgresDriver } from './postgres-driver'

const ROUND_TRIP_MS = 400

test('what needs no answer in between is sent together', async () => {
  const database = await createPostgresDatabase('postgres18')
  const rows = `SELECT n AS id, 'old' AS name FROM generate_series(1, 10) AS n`
  await runOnPostgres('postgres18', database, `CREATE TABLE items AS ${rows}`)
  const relay = await startRelay(servers.postgres18, 0, { delayMs: ROUND_TRIP_MS / 2 })
  const driver = new PostgresDriver()
  const roundTripsOf = async (run: () => Promise<unknown>) => {
    const startedAt = performance.now()
    await run()
    return (performance.now() - startedAt) / ROUND_TRIP_MS
  }
  try {
    const { port } = relay
    await driver.connect(postgresConfig('postgres18', database, { host: '127.0.0.1', port }))
    const count = () => driver.sidebandQuery('SELECT count(*) FROM items', [], { timeoutMs: 9_000 })
    expect(await roundTripsOf(count)).toBeLessThan(3)

    const sql = 'UPDATE items SET name = $1 WHERE id = $2'
    const edits = Array.from({ length: 10 }, (_, n) => {
      return { kind: 'update' as const, sql, params: ['new', n + 1] }
    })
    const commit = () => driver.commitEditBatch(0, edits)
    expect(await roundTripsOf(commit)).toBeLessThan(4)
    expect(await runOnPostgres('postgres18', database, 'SELECT DISTINCT name FROM items')).toEqual([
      { name: 'new' },
    ])
  } finally {
    await driver.disconnect()
    relay.stop()
  }
})
