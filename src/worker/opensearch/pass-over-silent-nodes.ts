// Which nodes of a cluster answer? One that takes a request and then says nothing would hold it up until its time-out,
// and a write that was sent to it can't be sent again. So each is asked for a word first.

import type { Client } from '@opensearch-project/opensearch'

type Node = Client['connectionPool']['connections'][number]

const PROBE_TIMEOUT_MS = 3_000
const HOLDS_FOR_MS = 5_000

const newestProbes = new WeakMap<Client, { readonly at: number; readonly done: Promise<unknown> }>()

/** The client leaves out the silent ones for a minute, then asks them again beside its requests. */
export async function passOverSilentNodes(client: Client): Promise<void> {
  const { connectionPool } = client
  if (connectionPool.connections.length < 2) return
  let newest = newestProbes.get(client)
  if (!newest || Date.now() - newest.at > HOLDS_FOR_MS) {
    // The probe carries the login, which the client's types leave out. Without it, the cluster would log a
    // failed sign-in.
    const { headers } = client.transport as unknown as { headers: object }
    const nodes = connectionPool.connections.filter(({ status }) => status === 'alive')
    const probes = nodes.map(async (node) => {
      if (await answers(node, headers)) connectionPool.markAlive(node)
      else connectionPool.markDead(node)
    })
    newest = { at: Date.now(), done: Promise.all(probes) }
    newestProbes.set(client, newest)
  }
  await newest.done
}

/** Whether the node answers at all, be it with a refusal. */
function answers(node: Node, headers: object): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = node.request(
      { method: 'HEAD', path: '/', headers: { ...headers } },
      (error, response) => {
        clearTimeout(timer)
        response?.resume()
        resolve(error === null)
      },
    )
    const timer = setTimeout(() => probe.abort(), PROBE_TIMEOUT_MS)
  })
}
