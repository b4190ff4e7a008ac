// A connection as the URL that other tools take. It parses back to the same server and login.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { effectiveTlsMode } from '../../shared/connections/tls-policy'

type Address = Pick<
  ConnectionConfig,
  'engine' | 'host' | 'port' | 'database' | 'user' | 'password' | 'ssl' | 'tls'
>

export function formatConnectionUrl(
  config: Address,
  { includePassword = false }: { includePassword?: boolean } = {},
): string {
  const { engine, host, port, database, user, password } = config
  if (engine === 'sqlite') return `sqlite://${database}`
  if (engine === 'redis' && /^(unix:|\/|\w+:\/\/)/.test(host)) return '' // sockets and lists have none
  const secret = includePassword && password ? `:${encodeURIComponent(password)}` : ''
  const login = user || secret ? `${encodeURIComponent(user)}${secret}@` : ''
  const server = host.includes(':') ? `[${host}]` : host
  const path = engine === 'opensearch' || !database ? '' : `/${encodeURIComponent(database)}`
  return `${schemeOf(config)}://${login}${server}:${port}${path}${tlsQuery(config)}`
}

function schemeOf({ engine, ssl }: Address): string {
  switch (engine) {
    case 'postgres':
    case 'mysql':
    case 'clickhouse':
      return engine
    case 'redis':
      return ssl ? 'rediss' : 'redis'
    case 'opensearch':
      return ssl ? 'https' : 'http'
    case 'sqlite':
    case 'duckdb':
      return engine
  }
}

function tlsQuery(config: Address): string {
  const mode = effectiveTlsMode(config)
  const saysMode = ['postgres', 'mysql', 'clickhouse'].includes(config.engine)
  return saysMode && mode !== 'disable' ? `?sslmode=${mode}` : ''
}
