// How every command reaches the server: with its words as they are, and its reply as bytes. The client's
// own methods would decode the bytes, and give some replies another shape.

import type { ChainableCommander, Cluster, Redis } from 'ioredis'
import { isConnectionLostError } from '../../shared/errors/connection-lost'
import { decodeKey } from '../../shared/redis/wire-key'

export type RedisClient = Redis | Cluster
export type Word = string | Buffer | number
export type Command = readonly [name: string, ...args: Word[]]

/** A server error is an outcome too: the other commands of the batch ran all the same. */
export type Outcome = readonly [error: Error | null, reply?: unknown]

/**
 * Sends one command. The reply holds texts as bytes, and numbers as texts, since they may be too long for a
 * JavaScript number.
 */
export function send(client: RedisClient, [name, ...args]: Command): Promise<unknown> {
  return client.callBuffer(name.toUpperCase(), args)
}

/** In one round trip. On a cluster, all keys must live on the same node. */
export async function sendAll(
  client: RedisClient,
  commands: readonly Command[],
): Promise<Outcome[]> {
  return (await queued(client.pipeline(), commands).exec()) ?? []
}

/** Like `sendAll`, but fails when the connection breaks, so that a lost answer is not taken for a refusal. */
export async function readAll(
  client: RedisClient,
  commands: readonly Command[],
): Promise<Outcome[]> {
  const outcomes = await sendAll(client, commands)
  const lost = outcomes.find(([error]) => isLost(error))?.[0]
  if (lost) throw lost
  return outcomes
}

/** Whether the connection broke. The server's own errors may quote anything, also the words for that. */
export function isLost(error: unknown): boolean {
  const isReply = error instanceof Error && error.name === 'ReplyError'
  return !isReply && isConnectionLostError(error)
}

/** The replies. Throws the first error that the server has for one of the commands. */
export async function runTransaction(
  client: RedisClient,
  commands: readonly Command[],
): Promise<unknown[]> {
  const outcomes = await queued(client.multi(), commands)
    .exec()
    .catch((error: Error & { previousErrors?: Error[] }) => {
      throw error.previousErrors?.[0] ?? error // the client's own error only says that a command failed
    })
  if (!outcomes) throw new Error('transaction aborted')
  const failed = outcomes.find(([error]) => error)?.[0]
  if (failed) throw failed
  return outcomes.map(([, reply]) => reply)
}

/** The key as the server knows it. */
export function keyWord(wireKey: string): string | Buffer {
  const key = decodeKey(wireKey)
  return typeof key === 'string' ? key : Buffer.from(key)
}

function queued(batch: ChainableCommander, commands: readonly Command[]): ChainableCommander {
  for (const [name, ...args] of commands) batch.callBuffer(name.toUpperCase(), args)
  return batch
}
