// Why a connection cannot go through an SSH tunnel; undefined when it can.

import type { ConnectionConfig } from '../../shared/connections/connection-config'

export function sshUnsupportedReason({
  engine,
  host,
}: Pick<ConnectionConfig, 'engine' | 'host'>): string | undefined {
  switch (engine) {
    case 'opensearch':
      return 'SSH tunnels are not available for OpenSearch.'
    case 'sqlite':
      return 'SQLite opens a local file — there is nothing to tunnel.'
    case 'duckdb':
      return 'DuckDB opens local files — there is nothing to tunnel.'
    case 'redis':
      return redisReason(host)
    case 'postgres':
    case 'mysql':
    case 'clickhouse':
      return undefined
  }
}

function redisReason(host: string): string | undefined {
  switch (redisHostForm(host)) {
    case 'socket':
      return 'A Redis socket is a local file — there is nothing to tunnel.'
    case 'sentinel':
      return 'SSH tunnels are not available for Redis Sentinel: it names servers that the tunnel does not reach.'
    case 'cluster':
      return 'SSH tunnels are not available for Redis Cluster: its nodes name addresses that the tunnel does not reach.'
    case 'server':
      return undefined
  }
}

/**
 * The stages of a connection test depend on this too: a Redis host of a form other than 'server'
 * gets no look-up, TCP or TLS stage, so a new form needs a decision there as well.
 */
export type RedisHostForm = 'server' | 'socket' | 'sentinel' | 'cluster'

/** The host field of a Redis connection may name more than one server. */
export function redisHostForm(host: string): RedisHostForm {
  const field = host.trim().toLowerCase()
  if (field.startsWith('unix:') || field.startsWith('/')) return 'socket'
  if (field.startsWith('sentinel://')) return 'sentinel'
  // A host without a known prefix, the empty one included, counts as one server.
  return field.startsWith('cluster://') ? 'cluster' : 'server'
}
