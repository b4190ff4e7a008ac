// Opens a connection to each of these nodes of a cluster, for listening. Those that are down do not keep the
// others from being heard: their clients go on trying.

import type { ClusterOptions, Redis } from 'ioredis'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { isLost } from './commands'
import { startClient } from './open-client'

/** Fails when no node answers, or one refuses us. */
export async function openOnNodes(
  config: ConnectionConfig,
  nodes: readonly Redis[],
  { redisOptions }: ClusterOptions,
): Promise<readonly Redis[]> {
  const started = await Promise.all(
    nodes.map(({ options: { host, port } }) =>
      startClient(config, { ...redisOptions, host, port, maxRetriesPerRequest: null }),
    ),
  )
  const outcomes = await Promise.allSettled(started.map(({ opened }) => opened))
  const clients = started.map(({ client }) => client)
  const failures = outcomes.filter((outcome) => outcome.status === 'rejected')
  const refusal = failures.find(({ reason }) => !isLost(reason))
  const failure = refusal ?? (failures.length === nodes.length ? failures[0] : undefined)
  if (!failure) return clients
  for (const client of clients) client.disconnect()
  throw failure.reason
}
