// Which database is a connection to? What was chosen in a dialog for one must not reach another.

import type { ConnectionConfig } from '../../shared/connections/connection-config'

export function databaseKey(connection: ConnectionConfig | null): string {
  return JSON.stringify([connection?.id, connection?.host, connection?.port, connection?.database])
}
