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
const RECONNECT_MS = 1_000

export class Subscriptions {
  readonly #messages = new MessageBatches<RedisPubsubMessage>((count) =>
    ownNotice(`${count} messages were dropped: the channel is faster than the viewer can show.`),
  )
  readonly #subscribers = new Map<string, number>() // how many tabs share each subscription
  #client: Redis | Cluster | undefined
  #nodeClients: readonly Redis[] | undefined // of a cluster, each of whose nodes only tells of its own keys
  readonly #lostClients = new Set<Redis | Cluster>()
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
        await this.#tellClients(await this.#clientsFor(channel), (client) =>
          isPattern ? client.psubscribe(channel) : client.subscribe(keyWord(channel)),
        )
        if (!this.connections.isOpen(session)) throw new Error('not connected')
      }
      this.#subscribers.set(name, sharedBy + 1)
    })
  }

  unsubscribe(channel: string, isPattern: boolean): Promise<void> {
    return this.#inTurn(async () => {
      const name = nameOf(channel, isPattern)
      const sharedBy = this.#subscribers.get(name) ?? 0
      if (sharedBy === 0) return
      if (sharedBy > 1) {
        this.#subscribers.set(name, sharedBy - 1)
        return
      }
      this.#subscribers.delete(name)
      if (this.#subscribers.size === 0) return this.#hangUp()
      await this.#tellClients(await this.#clientsFor(channel), (client) =>
        isPattern ? client.punsubscribe(channel) : client.unsubscribe(keyWord(channel)),
      )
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

  /**
   * Does not wait for a node that is lost while others answer: its client sends the command once it is back, which
   * may be never, and all later subscriptions would wait too.
   */
  async #tellClients(
    clients: readonly (Redis | Cluster)[],
    tell: (client: Redis | Cluster) => Promise<unknown>,
  ): Promise<void> {
    const isLost = (client: Redis | Cluster) => this.#lostClients.has(client)
    const areAllLost = clients.every(isLost)
    await Promise.all(
      clients.map((client) => {
        const answer = tell(client)
        return areAllLost || !isLost(client) ? answer : void answer.catch(() => {})
      }),
    )
  }

  async #clientsFor(channel: string): Promise<readonly (Redis | Cluster)[]> {
    const { isCluster } = this.connections
    if (isCluster && /^__key(space|event)?[@*]/.test(channel)) {
      return (this.#nodeClients ??= await this.#open(() => this.#openOnNodes()))
    }
    const open = async () => [await (isCluster ? this.#openOnCluster() : this.#openOnServer())]
    return [(this.#client ??= (await this.#open(open))[0]!)]
  }

  async #open<Client extends Redis | Cluster>(
    connect: () => Promise<readonly Client[]>,
  ): Promise<readonly Client[]> {
    const { session } = this.connections
    const clients = await connect()
    if (!this.connections.isOpen(session)) {
      for (const client of clients) client.disconnect()
      throw new Error('not connected')
    }
    for (const client of clients) {
      this.#receiveFrom(client)
      this.#reportLosses(client)
    }
    return clients
  }

  #isCurrent(client: Redis | Cluster): boolean {
    return client === this.#client || this.#nodeClients?.includes(client as Redis) === true
  }

  #receiveFrom(client: Redis | Cluster): void {
    const receive = (channel: Buffer, payload: Buffer, pattern?: string) => {
      if (!this.#isCurrent(client)) return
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
  }

  /** The client comes back and subscribes again by itself, but nothing that was sent meanwhile arrives. */
  #reportLosses(client: Redis | Cluster): void {
    const notify = (text: string) => {
      this.#messages.addNotice({ ...ownNotice(text), isCutOff: this.#lostClients.size > 0 })
    }
    client.on('close', () => {
      if (this.#lostClients.has(client) || !this.#isCurrent(client)) return
      this.#lostClients.add(client)
      notify('The connection to the server was lost. Messages are missing until it is back.')
    })
    client.on('ready', () => {
      if (!this.#isCurrent(client) || !this.#lostClients.delete(client)) return
      notify('The connection to the server is back.')
    })
    // The client gives up when no sentinel, or no node of a cluster, answers for a moment.
    client.on('end', () => {
      const reconnect = () => {
        if (this.#isCurrent(client)) client.connect().catch(() => {}) // it ends again, and is heard here
      }
      setTimeout(reconnect, RECONNECT_MS).unref()
    })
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

  async #openOnNodes(): Promise<readonly Redis[]> {
    const { config, endpoint } = this.connections.session
    const { redisOptions } = clusterOptions(config, endpoint)
    const addresses = await this.connections.useNodes(undefined, async (nodes) =>
      nodes.map(({ options: { host, port } }) => ({ host, port })),
    )
    const opened = await Promise.allSettled(
      addresses.map((address) =>
        openClient({ ...redisOptions, ...address, maxRetriesPerRequest: null }),
      ),
    )
    const clients = opened.flatMap((open) => (open.status === 'fulfilled' ? [open.value] : []))
    const failure = opened.find((open) => open.status === 'rejected')
    if (!failure) return clients
    for (const client of clients) client.disconnect()
    throw failure.reason
  }

  #hangUp(): void {
    for (const client of [this.#client, ...(this.#nodeClients ?? [])]) client?.disconnect()
    this.#client = undefined
    this.#nodeClients = undefined
    this.#lostClients.clear()
  }
}

function ownNotice(message: string): RedisPubsubMessage {
  return { channel: '(ketrel)', message, pattern: false, timestamp: Date.now() }
}

function nameOf(channel: string, isPattern: boolean): string {
  return `${isPattern ? 'p' : 's'}:${channel}`
}

function messageText(payload: Buffer): string {
  if (payload.length <= MESSAGE_MAX_BYTES) return displayRedisKey(encodeKey(payload))
  const head = payload.subarray(0, MESSAGE_MAX_BYTES).toString()
  return `${head}… (${payload.length.toLocaleString('en-US')} bytes, truncated)`
}
