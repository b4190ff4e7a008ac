// Listens to channels on a connection of its own, since a connection that listens can do nothing else. The
// first subscription opens it, and the last one closes it.

import type { Cluster, Redis } from 'ioredis'
import type { RedisPubsubMessage } from '../../shared/redis/records'
import { displayRedisKey, encodeKey } from '../../shared/redis/wire-key'
import { MessageBatches } from '../message-batches'
import { clientOptions, clusterOptions } from './client-options'
import { keyWord } from './commands'
import { clusterSeeds, type RedisConnections } from './connections'
import { openClient, openCluster } from './open-client'

const MESSAGE_MAX_BYTES = 65_536

export class Subscriptions {
  readonly #messages = new MessageBatches<RedisPubsubMessage>((count) => ({
    channel: '(ketrel)',
    message: `${count} messages were dropped: the channel is faster than the viewer can show.`,
    pattern: false,
    timestamp: Date.now(),
  }))
  readonly #subscribers = new Map<string, number>() // how many tabs share each subscription
  #client: Redis | Cluster | undefined
  #tail: Promise<unknown> = Promise.resolve()

  constructor(private readonly connections: RedisConnections) {}

  set listener(listener: (message: RedisPubsubMessage) => void) {
    this.#messages.listener = listener
  }

  subscribe(channel: string, isPattern: boolean): Promise<void> {
    return this.#inTurn(async () => {
      const { session } = this.connections
      const name = nameOf(channel, isPattern)
      const sharedBy = this.#subscribers.get(name) ?? 0
      if (sharedBy === 0) {
        const client = (this.#client ??= await this.#open())
        await (isPattern ? client.psubscribe(channel) : client.subscribe(keyWord(channel)))
        if (!this.connections.isOpen(session)) throw new Error('not connected')
      }
      this.#subscribers.set(name, sharedBy + 1)
    })
  }

  unsubscribe(channel: string, isPattern: boolean): Promise<void> {
    return this.#inTurn(async () => {
      const name = nameOf(channel, isPattern)
      const sharedBy = this.#subscribers.get(name) ?? 0
      if (!this.#client || sharedBy === 0) return
      if (sharedBy > 1) {
        this.#subscribers.set(name, sharedBy - 1)
        return
      }
      this.#subscribers.delete(name)
      if (this.#subscribers.size === 0) return this.#hangUp()
      if (isPattern) await this.#client.punsubscribe(channel)
      else await this.#client.unsubscribe(keyWord(channel))
    })
  }

  /** When the connection ends. */
  end(): void {
    this.#subscribers.clear()
    this.#hangUp()
    this.#messages.clear()
  }

  /** A subscribe and an unsubscribe of the same channel must not overtake each other. */
  #inTurn(step: () => Promise<void>): Promise<void> {
    const done = this.#tail.then(step)
    this.#tail = done.catch(() => {})
    return done
  }

  async #open(): Promise<Redis | Cluster> {
    const { session, isCluster } = this.connections
    const client = isCluster ? await this.#openOnCluster() : await this.#openOnServer()
    if (!this.connections.isOpen(session)) {
      client.disconnect()
      throw new Error('not connected')
    }
    const receive = (channel: Buffer, payload: Buffer, pattern?: string) => {
      if (client !== this.#client) return
      this.#messages.add({
        channel: encodeKey(channel),
        message: messageText(payload),
        pattern: pattern !== undefined,
        subscription: pattern ?? encodeKey(channel),
        timestamp: Date.now(),
      })
    }
    client.on('messageBuffer', (channel: Buffer, payload: Buffer) => receive(channel, payload))
    client.on('pmessageBuffer', (pattern: string, channel: Buffer, payload: Buffer) =>
      receive(channel, payload, pattern),
    )
    return client
  }

  #openOnServer(): Promise<Redis> {
    const { config, endpoint, database } = this.connections.session
    const options = clientOptions(config, endpoint, database)
    return openClient({ ...options, maxRetriesPerRequest: null })
  }

  #openOnCluster(): Promise<Cluster> {
    const { config, endpoint } = this.connections.session
    return openCluster(clusterSeeds(endpoint), clusterOptions(config, endpoint))
  }

  #hangUp(): void {
    this.#client?.disconnect()
    this.#client = undefined
  }
}

function nameOf(channel: string, isPattern: boolean): string {
  return `${isPattern ? 'p' : 's'}:${channel}`
}

function messageText(payload: Buffer): string {
  if (payload.length <= MESSAGE_MAX_BYTES) return displayRedisKey(encodeKey(payload))
  const head = payload.subarray(0, MESSAGE_MAX_BYTES).toString()
  return `${head}… (${payload.length.toLocaleString('en-US')} bytes, truncated)`
}
