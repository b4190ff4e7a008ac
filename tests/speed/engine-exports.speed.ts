// A million rows into a file, from the engines beside PostgreSQL: the memory must not grow with the rows.
import Database from 'better-sqlite3'
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { newDataFolder } from '../support/application'
import { createMariaDbDatabase, mysqlConfig } from '../support/mariadb'
import { holdTo } from '../support/measure'
import { fileConfig, startWorker } from '../support/worker'

/**
 * Each engine's query makes this many rows by itself, so nothing has to be loaded first, and the
 * export must report exactly this count.
 */
const ROWS = 1_000_000
const folder = newDataFolder()

// Half a gigabyte in all, so that holding the rows could not go unnoticed.
const engines: [name: string, sql: string, config: () => Promise<ConnectionConfig>][] = [
  [
    'MariaDB',
    `SELECT seq, seq / 7, repeat(md5(seq), 16) FROM seq_1_to_${ROWS}`,
    async () => mysqlConfig(await createMariaDbDatabase()),
  ],
  [
    'SQLite',
    `WITH RECURSIVE n (x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n WHERE x < ${ROWS})
     SELECT x, x / 7.0, hex(randomblob(256)) FROM n`,
    async () => {
      const path = join(folder, 'empty.db')
      new Database(path).close()
      return fileConfig('sqlite', path)
    },
  ],
  [
    'DuckDB',
    `SELECT i, i / 7, repeat(md5(i::text), 16) FROM range(${ROWS}) t (i)`,
    async () => fileConfig('duckdb', ':memory:'),
  ],
]

test.each(engines)('%s', async (name, sql, config) => {
  const worker = await startWorker()
  try {
    await worker.ask('connect', { config: await config() })
    // Taken after connecting, so that loading the driver and opening the database do not count as
    // growth.
    const before = megabytesOf(worker.process.pid)
    let most = before
    // The sampling sees the memory ten times a second and keeps the highest value; a peak that
    // falls between two samples is missed.
    const watch = setInterval(() => (most = Math.max(most, megabytesOf(worker.process.pid))), 100)
    const startedAt = performance.now()
    const filePath = join(folder, 'rows.csv')
    // The timer is cleared on failure too, or it would go on starting `ps` after the test.
    const { rowCount, bytesWritten } = await worker
      .ask('exportQuery', { sql, format: 'csv', filePath })
      .finally(() => clearInterval(watch))
    expect(rowCount).toBe(ROWS)
    const seconds = ((performance.now() - startedAt) / 1_000).toFixed(1)
    const written = `${(bytesWritten / 2 ** 20).toFixed(0)} MB in ${seconds} s`
    holdTo(`${name}: more memory while it writes ${written}`, [most - before], 200, 'MB')
  } finally {
    await worker.stop()
  }
})

/** Returns the memory of a process and of those that it has started. */
function megabytesOf(pid: number | undefined): number {
  // The trailing `=` signs suppress the header, and `rss` is in kilobytes. Lines are trimmed
  // because `ps` pads its columns on the left. The empty last line becomes `[0]`, which adds
  // nothing, since a missing third value counts as 0. Only direct children are added, not their
  // children.
  const processes = execFileSync('ps', ['-Ao', 'pid=,ppid=,rss='], { encoding: 'utf8' })
  return processes
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number))
    .filter(([own, parent]) => own === pid || parent === pid)
    .reduce((sum, [, , kilobytes = 0]) => sum + kilobytes / 1_024, 0)
}
