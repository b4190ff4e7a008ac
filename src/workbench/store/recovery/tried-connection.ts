// What the page remembers of the connection that was last asked for: its name, and the places that a message
// about its failure may give away. None of its secrets.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { hostNames } from '../../../shared/connections/host-names'
import { withTunnel } from '../../../shared/recovery/same-target'
import { opensFile } from '../../../shared/engines/engine-facts'
import { snapshotTarget } from './pending-recoveries'
import type { Session } from '../session/session'
import type { TriedConnection } from '../session/connection'

export function triedConnection(
  config: ConnectionConfig,
  { savedConnections, settings }: Pick<Session, 'savedConnections' | 'settings'>,
): TriedConnection {
  const { id, name, engine, host, database, tls, opensearch, duckdb } = config
  const isFile = opensFile(engine) // its host and port mean nothing
  const attached = savedConnections.filter((saved) =>
    duckdb?.attachConnectionIds?.includes(saved.id),
  )
  const tunnel = settings.connectionSsh[id]
  const addresses = [...(isFile ? attached : [config]), ...(tunnel ? [tunnel] : [])]
  const fields = [...addresses.map((server) => server.host), ...(opensearch?.nodes ?? [])]
  const hosts = [...fields.flatMap(hostNames), tls?.servername?.trim()]
  const files = [
    ...(isFile ? [database, ...(duckdb?.files ?? [])] : []),
    ...[tls?.caFile, tls?.certFile, tls?.keyFile, tunnel?.privateKeyPath],
  ]
  return {
    id,
    name,
    engine,
    host,
    target: snapshotTarget(withTunnel(config, settings)),
    hosts: hosts.flatMap((host) => host || []),
    ports: addresses.map(({ port }) => port),
    files: files.flatMap((path) => path || []),
  }
}
