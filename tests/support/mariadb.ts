// Databases on the MariaDB server that all test files share.
import { createConnection } from 'mysql2/promise'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { servers } from './servers'

/** Creates an empty database and returns its name. The server is thrown away, so nobody has to drop it. */
export async function createMariaDbDatabase(): Promise<string> {
  const name = `test_${crypto.randomUUID().replaceAll('-', '')}`
  await runOnMariaDb(undefined, `CREATE DATABASE ${name}`)
  return name
}

/** Runs statements over a connection of its own, for preparing and checking. Returns the last one's rows. */
export async function runOnMariaDb(
  database: string | undefined,
  ...statements: string[]
): Promise<unknown[][]> {
  const connection = await createConnection({ ...servers.mariadb, database, rowsAsArray: true })
  try {
    let rows: unknown
    for (const sql of statements) [rows] = await connection.query(sql)
    return rows as unknown[][]
  } finally {
    await connection.end()
  }
}

export function mysqlConfig(
  database: string,
  settings: Partial<ConnectionConfig> = {},
): ConnectionConfig {
  return {
    id: 'test',
    name: 'Test',
    engine: 'mysql',
    ssl: false,
    readOnly: false,
    ...servers.mariadb,
    database,
    ...settings,
  }
}
