// A read beside the user's statements is stopped by its id: the one that runs, the one that waits, and no other.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { clickhouseConfig } from '../../tests/support/clickhouse'
import { mysqlConfig } from '../../tests/support/mariadb'
import { fileConfig, postgresConfig, startWorker } from '../../tests/support/worker'
import type { ConnectionConfig } from '../shared/connections/connection-config'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-side-reads-'))
const file = join(folder, 'shop.db')
writeFileSync(file, '')
const worker = await startWorker()
afterAll(async () => {
  await worker.stop()
  rmSync(folder, { recursive: true })
})

const endless =
  'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1e15) SELECT count(*) FROM n'

test.each<[engine: string, config: ConnectionConfig, slow: string]>([
  ['postgres', postgresConfig('postgres18', 'postgres'), 'SELECT count(pg_sleep(60))'],
  ['mysql', mysqlConfig('test'), 'SELECT sleep(60)'],
  ['clickhouse', clickhouseConfig('default'), 'SELECT sum(cityHash64(number)) FROM numbers(1e15)'],
  ['sqlite', fileConfig('sqlite', file), endless],
  [
    'duckdb',
    fileConfig('duckdb', ':memory:'),
    'SELECT sum(hash(a.i + b.i)) FROM range(9999999) a(i), range(9999999) b(i)',
  ],
])('on %s', async (engine, config, slow) => {
  await worker.ask('connect', { config: engine === 'mysql' ? { ...config, database: '' } : config })
  const ends = (read: Promise<unknown>) => expect(read).rejects.toThrow(/cancel|interrupt/i)
  const first = worker.ask('aiQuery', { sql: slow, runId: 'first' })
  const second = worker.ask('aiQuery', { sql: slow, runId: 'second' })
  const third = worker.ask('aiQuery', { sql: 'SELECT 1', runId: 'third' })
  expect(await worker.ask('cancelAux', { runId: 'second' })).toMatchObject({ delivered: true })
  const isOver = await Promise.race([first, new Promise((pass) => setTimeout(pass, 700, 'runs'))])
  expect(isOver).toBe('runs')
  await worker.ask('cancelAux', { runId: 'first' })
  await ends(first)
  await ends(second)
  await third
  expect(await worker.ask('cancelAux', { runId: 'third' })).toMatchObject({ delivered: false })
})
