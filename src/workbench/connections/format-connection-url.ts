// A connection as the URL that other tools take. It parses back to the same server and login.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { effectiveTlsMode } from '../../shared/connections/tls-policy'
import { isHost } from '../../shared/connections/is-host'
import { agreesOnTls } from '../../shared/engines/engine-facts'

type Address = Pick<
  ConnectionConfig,
  | 'engine'
  | 'host'
  | 'port'
  | 'database'
  | 'user'
  | 'password'
  | 'ssl'
  | 'tls'
  | 'connectTimeoutSeconds'
>

export function formatConnectionUrl(
  config: Address,
  { includePassword = false }: { includePassword?: boolean } = {},
): string {
  const { engine, host, port, database, user, password } = config
  if (engine === 'sqlite') return `sqlite://${database}`
  if (engine === 'redis' && /^(unix:|\/|\w+:\/\/)/.test(host)) return '' // sockets and lists have none
  if (!isHost(host)) return ''
  const secret = includePassword && password ? `:${encodeURIComponent(password)}` : ''
  const login = user || secret ? `${encodeURIComponent(user)}${secret}@` : ''
  const server = host.includes(':') ? `[${host}]` : encodeURIComponent(host)
  const path = engine === 'opensearch' || !database ? '' : `/${encodeURIComponent(database)}`
  const { connectTimeoutSeconds: seconds } = config
  const query = [tlsParameter(config), seconds && `connect_timeout=${seconds}`].filter(Boolean)
  const address = `${schemeOf(config)}://${login}${server}:${port}${path}`
  return query.length > 0 ? `${address}?${query.join('&')}` : address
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

/** Leaves out what a reader assumes where a URL says nothing. */
function tlsParameter(config: Address): string {
  const { engine } = config
  const mode = effectiveTlsMode(config)
  if (mode === (agreesOnTls(engine) ? 'prefer' : 'disable')) return ''
  if (engine === 'mysql') return `ssl-mode=${MYSQL_MODES[mode]}`
  return engine === 'postgres' || engine === 'clickhouse' ? `sslmode=${mode}` : ''
}

const MYSQL_MODES = {
  disable: 'DISABLED',
  prefer: 'PREFERRED',
  require: 'REQUIRED',
  'verify-ca': 'VERIFY_CA',
  'verify-full': 'VERIFY_IDENTITY',
}
