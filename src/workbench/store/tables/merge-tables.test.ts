// After each statement, the merged schema must be the same as one that is read as a whole.

import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { IntrospectOpts, SchemaInfo } from '../../../shared/schema/schema-info'
import { alteredTables } from '../../../shared/sql/altered-tables'
import { createMariaDbDatabase, mysqlConfig } from '../../../../tests/support/mariadb'
import { createPostgresDatabase } from '../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../tests/support/worker'
import { mergeTables, namesToRead } from './merge-tables'

const POSTGRES = [
  'CREATE TABLE orders (id serial PRIMARY KEY, state text, UNIQUE (state))',
  'CREATE TABLE "Lines" (id int PRIMARY KEY, "order" int REFERENCES orders ON DELETE CASCADE)',
  'CREATE TABLE log (at date, "order" int REFERENCES orders) PARTITION BY RANGE (at)',
  "CREATE TABLE log_2024 PARTITION OF log FOR VALUES FROM ('2024-01-01') TO ('2025-01-01')",
  'CREATE TABLE late_orders (reason text) INHERITS (orders)',
  'CREATE VIEW states AS SELECT state FROM orders',
  'ALTER TABLE orders ADD COLUMN total numeric(12, 2) DEFAULT 0',
  'ALTER TABLE orders RENAME COLUMN id TO key',
  'ALTER TABLE log ADD COLUMN note text',
  'CREATE INDEX ON log (note)',
  'DROP VIEW states',
  'DROP TABLE log, "Lines"',
]

const MYSQL = [
  'CREATE TABLE orders (id int AUTO_INCREMENT PRIMARY KEY, state varchar(20))',
  'CREATE TABLE `Lines` (id int PRIMARY KEY, o int, FOREIGN KEY (o) REFERENCES orders (id))',
  'CREATE VIEW states AS SELECT state FROM orders',
  'ALTER TABLE orders CHANGE id `key` int AUTO_INCREMENT, MODIFY state varchar(30)',
  'CREATE UNIQUE INDEX by_state ON orders (state)',
  'DROP INDEX by_state ON orders',
  'DROP TABLE `Lines`, orders',
]

describe.each([
  ['postgres', 'public', POSTGRES, postgres],
  ['mysql', undefined, MYSQL, mysql],
] as const)('%s', (engine, usualSchema, statements, configOf) => {
  let worker: TestWorker
  let schema: string
  let held: SchemaInfo
  const read = async (opts: IntrospectOpts) =>
    (await worker.ask('introspect', { opts })).info as SchemaInfo

  beforeAll(async () => {
    const config = await configOf()
    schema = usualSchema ?? config.database
    worker = await startWorker()
    await worker.ask('connect', { config })
    await worker.query('CREATE TABLE zebras (id int PRIMARY KEY)')
    held = await read({ columnSchemas: [schema] })
  })
  afterAll(() => worker.stop())

  test.each(statements)('%s', async (sql) => {
    await worker.query(sql)
    const columnSchemas = [schema]
    const altered = alteredTables(sql, engine)
    const all = await read({ columnSchemas })
    if (altered) {
      const names = namesToRead(held, altered, engine)
      const part = await read({ tables: names, columnSchemas })
      expect(part.tables.map(({ name }) => name)).not.toContain('zebras')
      const merged = mergeTables(held, part, { names, columnSchemas, engine })
      expect(inOrder(merged, schema)).toEqual(inOrder(all, schema))
    }
    held = all
  })
})

async function postgres(): Promise<ConnectionConfig> {
  return postgresConfig('postgres18', await createPostgresDatabase('postgres18'))
}

async function mysql(): Promise<ConnectionConfig> {
  return mysqlConfig(await createMariaDbDatabase())
}

/** The tables as they are listed; the order of the rest means nothing. Others use the server too. */
function inOrder(info: SchemaInfo, schema: string) {
  const listed = (entries: readonly { schema: string }[] = []) =>
    entries
      .filter((entry) => entry.schema === schema)
      .map((entry) => JSON.stringify(entry))
      .toSorted()
  return {
    ...info,
    schemas: [],
    tables: info.tables.filter((table) => table.schema === schema),
    columns: listed(info.columns),
    foreignKeys: listed(info.foreignKeys),
    indexes: listed(info.indexes),
    triggers: listed(info.triggers),
  }
}
