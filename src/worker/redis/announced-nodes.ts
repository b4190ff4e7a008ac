// May we leave a server for the cluster that it belongs to? The other nodes are reached at the addresses
// that the cluster announces. Behind a tunnel or a forwarded port these lead past it, to other servers
// that would be sent the password.

import type { Redis } from 'ioredis'
import { isLoopback } from '../../shared/connections/is-loopback'
import { send } from './commands'
import type { Address } from './endpoint'
import { asList, asNumber, asText } from './replies'

export async function readAnnouncedNodes(
  client: Redis,
  ownHost: string,
  { onlyMasters = false } = {},
): Promise<Address[]> {
  const ranges = asList(await send(client, ['CLUSTER', 'SLOTS']))
  return ranges.flatMap((range) =>
    asList(range)
      .slice(2, onlyMasters ? 3 : undefined) // the master of the range comes first
      .map((node) => {
        const [host, port] = asList(node)
        return { host: asText(host) || ownHost, port: asNumber(port) ?? 0 }
      }),
  )
}

export function reachesAnnouncedNodes(dialled: Address, announced: readonly Address[]): boolean {
  if (!isLoopback(dialled.host)) return true
  const isAnnounced = announced.some(({ port }) => port === dialled.port)
  return isAnnounced && announced.every(({ host }) => isLoopback(host))
}
