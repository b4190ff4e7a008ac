// Makes the HTTP client for a ClickHouse server. Whatever it sends carries these settings.

import type { ClickHouseClient } from '@clickhouse/client'
import { Agent } from 'node:https'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { buildTlsClientOptions } from '../../shared/connections/tls-policy'

// An analysis may take long; what limits it is the statement timeout, on the server.
const REQUEST_TIMEOUT_MS = 3_600_000

export async function createClickhouseClient(
  config: ConnectionConfig,
  { readOnly }: { readOnly: boolean },
): Promise<ClickHouseClient> {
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
    clickhouse_settings: {
      // As texts, so that nothing is rounded.
      output_format_json_quote_64bit_integers: 1,
      output_format_json_quote_decimals: 1,
      output_format_json_quote_denormals: 1, // NaN would be NULL
      output_format_decimal_trailing_zeros: 1,
      ...(readOnly && { readonly: '1' }),
    },
  })
}
