// The connections to one node of a cluster. Where its name stands for several addresses, such as localhost, a
// failure to reach any of them comes without a message, and the client passes on nothing else.

import { Agent } from 'node:http'
import { Agent as TlsAgent } from 'node:https'
import type { ConnectionOptions } from 'node:tls'

interface Node {
  readonly url: URL
  readonly ssl?: ConnectionOptions
}

const KEPT_OPEN = {
  keepAlive: true,
  keepAliveMsecs: 1_000,
  maxSockets: 256,
  scheduling: 'lifo',
} as const

export function nodeAgent({ url, ssl }: Node): Agent {
  const agent =
    url.protocol === 'https:' ? new TlsAgent({ ...KEPT_OPEN, ...ssl }) : new Agent(KEPT_OPEN)
  const connect = agent.createConnection.bind(agent)
  agent.createConnection = (options, done) => {
    const socket = connect(options, done)
    socket?.once('error', nameReason) // before the client hears of it
    return socket
  }
  return agent
}

function nameReason(error: Error): void {
  if (!(error instanceof AggregateError) || error.message !== '') return
  const last = error.errors.at(-1) as Error | undefined
  error.message = last?.message ?? ''
}
