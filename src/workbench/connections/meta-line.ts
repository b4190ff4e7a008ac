// A saved connection in one line: where it leads and as whom. An audience sees no addresses and no paths.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { hostLabel } from '../store/presentation/host-label'

export function metaLine(connection: ConnectionConfig, presenting = false): string {
  const { engine, host, port, database, user } = connection
  const server = hostLabel(presenting, host, port)
  switch (engine) {
    case 'redis':
      return joined(server, `db ${database || '0'}`, user)
    case 'opensearch':
      return joined(server, user)
    case 'sqlite':
    case 'duckdb':
      return presenting ? 'database file' : database
    case 'postgres':
    case 'mysql':
    case 'clickhouse':
      return joined(server, database, user)
  }
}

function joined(...parts: string[]): string {
  return parts.filter(Boolean).join(' · ')
}
