// Databases on the ClickHouse server that all test files share.
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { servers } from './servers'

/** The accounts differ in the settings that they have and may change, see `scripts/clickhouse/config.xml`. */
export type ClickhouseAccount =
  'ketrel' | 'reader' | 'careful_reader' | 'older' | 'older_reader' | 'analyst' | 'careful_analyst'

/** Creates an empty database and returns its name. The server is thrown away, so nobody has to drop it. */
export async function createClickhouseDatabase(): Promise<string> {
  const name = `test_${crypto.randomUUID().replaceAll('-', '')}`
  await runOnClickhouse('default', `CREATE DATABASE ${name}`)
  return name
}

/** Runs statements, for preparing and checking. Returns the last one's rows. */
export async function runOnClickhouse(
  database: string,
  ...statements: string[]
): Promise<unknown[][]> {
  const { host, port, user, password } = servers.clickhouse
  const settings = new URLSearchParams({ database, default_format: 'JSONCompactEachRow' })
  let answer = ''
  for (const body of statements) {
    const response = await fetch(`http://${host}:${port}/?${settings}`, {
      method: 'POST',
      body,
      headers: { 'X-ClickHouse-User': user, 'X-ClickHouse-Key': password },
    })
    answer = await response.text()
    if (!response.ok) throw new Error(answer)
  }
  const lines = answer.split('\n').filter((line) => line !== '')
  return lines.map((line) => JSON.parse(line) as unknown[])
}

export function clickhouseConfig(
  database: string,
  settings: Partial<ConnectionConfig> & { readonly user?: ClickhouseAccount } = {},
): ConnectionConfig {
  return {
    id: 'test',
    name: 'Test',
    engine: 'clickhouse',
    ssl: false,
    readOnly: false,
    ...servers.clickhouse,
    database,
    ...settings,
  }
}
