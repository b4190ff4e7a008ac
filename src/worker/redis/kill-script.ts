// Ends a script that runs on and on. Meanwhile the server takes no other command, and our own connection waits for the
// script, so this goes over a new one, which asks for nothing else on its way.

import { clientOptions } from './client-options'
import { isLost, send, type Command } from './commands'
import type { RedisConnections } from './connections'
import { isRefusal } from './is-refusal'
import { openClient } from './open-client'

export function isScriptKill([name = '', second = '']: readonly string[]): boolean {
  return /^(script|function)$/i.test(name) && /^kill$/i.test(second)
}

/** On a cluster each master is asked, since any of them may run it. */
export async function killScript(
  connections: RedisConnections,
  command: Command,
): Promise<unknown> {
  const { config, endpoint } = connections.session
  const servers = connections.masterAddresses ?? [undefined]
  const outcomes = await Promise.allSettled(
    servers.map(async (address) => {
      const client = await openClient(config, {
        ...clientOptions(config, endpoint, 0), // database 0 needs no SELECT, which the server would not answer now
        ...address,
        enableReadyCheck: false,
        retryStrategy: null,
        maxRetriesPerRequest: 0,
      })
      try {
        return await send(client, command)
      } finally {
        client.disconnect()
      }
    }),
  )
  const killed = outcomes.find((outcome) => outcome.status === 'fulfilled')
  if (killed) return killed.value
  const reasons = outcomes.flatMap((outcome) =>
    outcome.status === 'rejected' ? [outcome.reason as Error] : [],
  )
  const isIdle = (reason: Error) => isRefusal(reason, 'notbusy')
  throw reasons.find((reason) => !isIdle(reason) && !isLost(reason)) ?? reasons[0]!
}
