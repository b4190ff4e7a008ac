/*
 * Compares the time of a query through the application with that of a bare pg client on the same
 * database, once for 10000 rows and once for a tiny statement. Both sides take turns, so that a
 * change in the load of the machine meets both, and each round prints medians and minima. No time
 * is asserted.
 */
import { execFileSync } from 'node:child_process'
import pg from 'pg'
import { test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { startApplication } from './support/application'
import { createPostgresDatabase, servers } from './support/servers'
import { postgresConfig } from './support/worker'
import { loadavg } from 'node:os'
/**
 * A type alone: the object exists in the page, so the name can be used just inside the functions
 * given to evaluate.
 */
declare const ketrel: KetrelApi

const SQL = `SELECT i AS id, 'customer ' || i AS name, i * 1.5 AS amount, now() AS at, i % 2 = 0 AS even,
  md5(i::text) AS hash, i * 1000 AS big, 'some text ' || i AS note, i::float8 / 3 AS ratio, NULL AS nothing
  FROM generate_series(1, 10000) i`

test('bench', async () => {
  const database = await createPostgresDatabase('postgres18')
  const app = await startApplication()
  const config = postgresConfig('postgres18', database)
  // The function is sent to the page as text and cannot see variables from here, so the config
  // goes along as an argument.
  await app.page.evaluate((config) => ketrel.conn.connect(config), config)
  const client = new pg.Client({ ...servers.postgres18, database })
  await client.connect()
  const own = await client.query('SELECT pid FROM pg_stat_activity WHERE datname = current_database()')
  // Gives the server processes of both sides the same real-time scheduling. Both must be connected
  // by now to be in the list, and the process ids must be valid on this machine.
  for (const { pid } of own.rows) execFileSync('chrt', ['-r', '-p', '1', String(pid)])
  // Sorts a copy and takes the middle, index 7 of 15 or 2 of 5. The result is text, hence the plus
  // signs in the ratios below.
  const med = (l: number[]) => [...l].sort((a, b) => a - b)[Math.floor(l.length / 2)]!.toFixed(1)
  const min = (l: number[]) => Math.min(...l).toFixed(1)
  for (let round = 0; round < 3; round++) {
    const bare: number[] = [], ours: number[] = [], small: number[] = [], bareSmall: number[] = []
    for (let i = 0; i < 15; i++) {
      let t = performance.now()
      await client.query(SQL)
      bare.push(performance.now() - t)
      ours.push(await app.page.evaluate(async (sql) => {
        // The clock runs inside the page, so the way from the test to the page is not counted.
        const t = performance.now()
        const r = await ketrel.query.run(sql)
        if (r.rows.length !== 10000) throw new Error('rows')
        return performance.now() - t
      }, SQL))
    }
    for (let k = 0; k < 5; k++) {
      let t = performance.now()
      // One such query is too short to time well, so a hundred are timed together and divided.
      for (let i = 0; i < 100; i++) await client.query('SELECT 1')
      bareSmall.push((performance.now() - t) / 100)
      small.push(await app.page.evaluate(async () => {
        const t = performance.now()
        for (let i = 0; i < 100; i++) await ketrel.query.run('SELECT 1')
        return (performance.now() - t) / 100
      }))
    }
    console.log(`load ${loadavg()[0]!.toFixed(1)} | 10k: bare med ${med(bare)} min ${min(bare)}, ours med ${med(ours)} min ${min(ours)}, ratio med ${(+med(ours) / +med(bare)).toFixed(2)} min ${(+min(ours) / +min(bare)).toFixed(2)} | small: bare ${med(bareSmall)}/${min(bareSmall)} ours ${med(small)}/${min(small)}`)
  }
  await client.end()
  await app.quit()
}, 120_000)
