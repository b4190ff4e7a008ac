// The values as the drivers really deliver them: does the grid order them as their server does, and does a
// copied INSERT bring them back?

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newDataFolder } from '../../../tests/support/application'
import { createMariaDbDatabase, mysqlConfig } from '../../../tests/support/mariadb'
import { createPostgresDatabase } from '../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../tests/support/worker'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { dialectFor } from '../../shared/engines/sql-dialect'
import { formatRows } from './copy-formats'
import { sortRowsWithIndex } from './sort-rows'

type Values = Record<string, string> // by type, as a list of literals

interface Engine {
  readonly config: () => Promise<ConnectionConfig>
  readonly ordered: Values
  readonly others: Values
}

const local = { ...postgresConfig('postgres18', ':memory:'), host: 'local', port: 1 }
const integers = `9007199254740993, -3, 9007199254740992, 10, 9`
const decimals = `10.5, -0.25, 12345678901234567890.1, 12345678901234567890.09, -2`

const engines: Record<string, Engine> = {
  postgres: {
    config: async () => postgresConfig('postgres18', await createPostgresDatabase('postgres18')),
    ordered: {
      int8: integers,
      numeric: `${decimals}, 'NaN', '-Infinity'`,
      float8: `2, 'NaN', 1e-7, 'Infinity', -1e300, 1`,
      money: `1000, -5, 999.5, -1200`,
      timestamptz: `'infinity', '2026-01-01 10:00:00.5', '2026-01-01 10:00:00.25', '0044-03-15 BC'`,
      time: `'10:00:00.5', '10:00:00.25', '09:59:00'`,
    },
    others: {
      bytea: `'\\x00ff'`,
      jsonb: `'{"n": 9007199254740993}', '{"a": [1]}', '"text"'`,
      'text[]': `'{"a b",NULL,"it''s"}'`,
    },
  },
  mysql: {
    config: async () => mysqlConfig(await createMariaDbDatabase()),
    ordered: {
      bigint: integers,
      'decimal(30, 2)': decimals,
      'time(2)': `'100:00:00', '-09:00:00', '-10:00:00', '09:00:00.25'`,
      'datetime(6)': `'9999-01-01 00:00:00.000002', '9999-01-01 00:00:00.000001', '1000-01-01'`,
    },
    others: { blob: `X'00ff'`, 'bit(9)': `257`, json: `'{"a": "\\\\n"}'` },
  },
  sqlite: {
    async config() {
      const database = join(newDataFolder(), 'values.db')
      writeFileSync(database, '')
      return { ...local, engine: 'sqlite', database }
    },
    ordered: { integer: `${integers}, 'word', 2.5`, datetime: `'2026-01-02', '2026-01-01 10:00'` },
    others: { blob: `X'00ff'`, json: `'{"a": 1}'` },
  },
  duckdb: {
    config: async () => ({ ...local, engine: 'duckdb', duckdb: { files: [] } }),
    ordered: {
      hugeint: integers,
      'decimal(30, 2)': decimals,
      double: `2, 'NaN'::double, 1e-7, '-Infinity'::double`,
      date: `'12026-01-01', '2026-01-01', '0044-03-15 (BC)'`,
      timestamptz: `'2026-01-01 10:00:00.5', '2026-01-01 10:00:00.25', '-infinity'`,
    },
    others: {
      blob: `from_hex('00ff27')`,
      'varchar[]': `list_value('it''s',NULL)`,
      'struct(a int)': `{'a': 1}`,
      interval: `'1 month 2 hours'`,
    },
  },
}

test.each(Object.entries(engines))('%s', async (engine, { config, ordered, others }) => {
  const worker = await startWorker()
  try {
    await worker.ask('connect', { config: await config() })
    for (const [type, literals] of Object.entries({ ...ordered, ...others })) {
      await worker.query(`CREATE TABLE t (v ${type})`)
      for (const literal of literals.split(', ')) {
        await worker.query(`INSERT INTO t VALUES (${literal})`)
      }
      const { columns, rows } = await worker.query('SELECT v FROM t')
      if (type in ordered) {
        const sort = { index: 0, direction: 'asc' } as const
        const sorted = sortRowsWithIndex(rows, sort, columns[0]?.dataTypeName).map(({ row }) => row)
        expect.soft(sorted, type).toEqual((await worker.query('SELECT v FROM t ORDER BY v')).rows)
      }
      await worker.query('DELETE FROM t')
      for (const row of rows) {
        await worker.query(
          formatRows('sql', columns, [row], [0], { name: 't' }, dialectFor(engine)),
        )
      }
      expect.soft((await worker.query('SELECT v FROM t')).rows, type).toEqual(rows)
      await worker.query('DROP TABLE t')
    }
  } finally {
    await worker.stop()
  }
})
