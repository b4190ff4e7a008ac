// Which database is a connection to? What was chosen in a dialog for one must not reach another.

import type { OpenedConnection } from '../store/session/connection'

export function databaseKey(connection: OpenedConnection | null): string {
  const { id, host, port, database, tunnel } = connection ?? {}
  return JSON.stringify([id, host, port, database, tunnel])
}
