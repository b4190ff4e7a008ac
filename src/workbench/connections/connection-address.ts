// Where a saved connection leads, in one short line: "db.shop.net:5432 / shop".

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { databaseLabel } from '../../shared/connections/database-label'
import { opensFile } from '../../shared/engines/engine-facts'
import { hostLabel } from '../store/presentation/host-label'

/**
 * While presenting, a connection that opens a file gets fixed words in place of its database
 * label, and a server's host goes through `hostLabel`, which is told of the presenting. Without a
 * database, the server stands alone.
 */
export function connectionAddress(connection: ConnectionConfig, presenting: boolean): string {
  const { engine, host, port } = connection
  const database = databaseLabel(connection)
  if (opensFile(engine)) return presenting ? 'database file' : database
  const server = hostLabel(presenting, host, port)
  return database ? `${server} / ${database}` : server
}
