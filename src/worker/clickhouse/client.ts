// Makes the HTTP client for a ClickHouse server.

import type { ClickHouseClient } from '@clickhouse/client'
import { Agent } from 'node:https'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { buildTlsClientOptions } from '../../shared/connections/tls-policy'

// An analysis may take long; what limits it is the statement timeout, on the server.
const REQUEST_TIMEOUT_MS = 3_600_000

export async function createClickhouseClient(config: ConnectionConfig): Promise<ClickHouseClient> {
  const { createClient, ClickHouseLogLevel } = await import('@clickhouse/client')
  const { host, port, user, password, database } = config
  const tls = buildTlsClientOptions(config)
  const address = host.includes(':') ? `[${host}]` : host
  return createClient({
    url: `${tls ? 'https' : 'http'}://${address}:${port}`,
    username: user || 'default',
    password,
    ...(database && { database }),
    request_timeout: REQUEST_TIMEOUT_MS,
    application: 'Ketrel',
    log: { level: ClickHouseLogLevel.OFF },
    ...(tls && { http_agent: new Agent({ keepAlive: true, ...tls }) }),
  })
}
