// Listens to channels on a connection of its own, since a connection that listens can do nothing else. The
// first subscription opens it, and the last one closes it.

import type { Redis } from 'ioredis'
import type { RedisPubsubMessage } from '../../shared/redis/records'
import { displayRedisKey, encodeKey } from '../../shared/redis/wire-key'
import { MessageBatches } from '../message-batches'
import { refusalOf } from '../log-in'
import { clientOptions, clusterOptions, reconnectAfterMs } from './client-options'
import { keyWord } from './commands'
import type { RedisConnections } from './connections'
import { nodeId } from './node-state'
import { openClient } from './open-client'
import { openOnNodes } from './open-on-nodes'

const MESSAGE_MAX_BYTES = 65_536
const RECONNECT_MS = 1_000
const MASTER_WATCH_MS = 3_000

export class Subscriptions {
  readonly #messages = new MessageBatches<RedisPubsubMessage>((count) =>
    ownNotice(`${count} messages were dropped: the channel is faster than the viewer can show.`),
  )
  readonly #subscribers = new Map<string, number>() // how many tabs share each subscription
  #client: Redis | undefined
  #masterClients: readonly Redis[] | undefined // for the key events of a cluster, which each master reports itself
  #masterWatch: NodeJS.Timeout | undefined
  readonly #lostClients = new Set<Redis>()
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
        await this.#tellClients(await this.#clientsFor(channel), (client) => listen(client, name))
        if (!this.connections.isOpen(session)) throw new Error('not connected')
      }
      this.#subscribers.set(name, sharedBy + 1)
      if (this.#isOfMasters(channel)) this.#nameSilentMasters()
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

  /** Ends all subscriptions when the user disconnects. */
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
    clients: readonly Redis[],
    tell: (client: Redis) => Promise<unknown>,
  ): Promise<void> {
    const isLost = (client: Redis) => this.#lostClients.has(client)
    const areAllLost = clients.every(isLost)
    await Promise.all(
      clients.map((client) => {
        const answer = tell(client)
        return areAllLost || !isLost(client) ? answer : void answer.catch(() => {})
      }),
    )
  }

  async #clientsFor(channel: string): Promise<readonly Redis[]> {
    if (this.#isOfMasters(channel)) {
      if (!this.#masterClients) await this.#followMasters()
      return this.#masterClients ?? []
    }
    const { isCluster } = this.connections
    const open = async () => [await (isCluster ? this.#openOnNode() : this.#openOnServer())]
    return [(this.#client ??= (await this.#open(open))[0]!)]
  }

  /** Whether the channel reports key events, for which each master of a cluster has to be asked. */
  #isOfMasters(channel: string): boolean {
    return this.connections.isCluster && /^__key(space|event)?[@*]/.test(channel)
  }

  /** Listens to the masters that the cluster has now, and no longer to those that it had before. */
  async #followMasters(): Promise<void> {
    const { session } = this.connections
    const masters = await this.connections.useNodes(undefined, async (nodes) => nodes)
    if (!this.connections.isOpen(session)) throw new Error('not connected')
    const before = this.#masterClients ?? []
    const added = without(masters, before)
    const gone = without(before, masters)
    if (this.#masterClients && added.length === 0 && gone.length === 0) return
    const options = clusterOptions(session.config, session.endpoint)
    const opened = await this.#open(() => openOnNodes(session.config, added, options))
    this.#masterClients = [...without(before, gone), ...opened]
    for (const client of opened) if (client.status !== 'ready') this.#lostClients.add(client)
    for (const client of gone) {
      this.#lostClients.delete(client)
      client.disconnect()
    }
    if (!this.#masterWatch) this.#watchMasters()
    const names = [...this.#subscribers.keys()].filter((name) => this.#isOfMasters(name.slice(2)))
    if (names.length === 0) return
    // Not awaited: a node that is lost again by now answers once it is back, and all other steps would wait.
    for (const client of opened) for (const name of names) listen(client, name).catch(() => {})
    this.#notify('Other nodes hold the keys of the cluster now. Messages may be missing.')
  }

  /**
   * Looks for new masters again and again. The pause begins when a look has ended, since a silent node
   * makes it take long.
   */
  #watchMasters(): void {
    const watch = setTimeout(async () => {
      // The last subscription may have ended before this look has its turn.
      const isWanted = () => watch === this.#masterWatch
      const look = async () => {
        if (isWanted()) await this.#followMasters()
      }
      await this.#inTurn(look).catch(() => {}) // the next look may find them
      if (isWanted()) this.#watchMasters()
    }, MASTER_WATCH_MS).unref()
    this.#masterWatch = watch
  }

  /** Tells the user which masters are silent, since no key events come from them. */
  #nameSilentMasters(): void {
    const silent = this.#masterClients?.filter((client) => this.#lostClients.has(client)) ?? []
    if (silent.length === 0) return
    const ids = silent.map(nodeId).join(', ')
    this.#notify(`No messages come from ${ids}, which does not answer. Ketrel keeps trying.`)
  }

  async #open(connect: () => Promise<readonly Redis[]>): Promise<readonly Redis[]> {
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

  #isCurrent(client: Redis): boolean {
    return client === this.#client || this.#masterClients?.includes(client) === true
  }

  #receiveFrom(client: Redis): void {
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
  #reportLosses(client: Redis): void {
    const server = () => (this.#client === client ? 'the server' : nodeId(client))
    client.on('close', () => {
      if (this.#lostClients.has(client) || !this.#isCurrent(client)) return
      this.#lostClients.add(client)
      this.#notify(`The connection to ${server()} was lost. Messages are missing until it is back.`)
    })
    client.on('ready', () => {
      if (!this.#isCurrent(client) || !this.#lostClients.delete(client)) return
      this.#notify(`The connection to ${server()} is back.`)
    })
    const { config } = this.connections.session
    // The client gives up when no sentinel answers for a moment.
    client.on('end', () => {
      if (refusalOf(config) && this.#isCurrent(client)) {
        return this.#notify(`The login was refused, so no more messages come. Connect again.`)
      }
      const reconnect = () => {
        if (this.#isCurrent(client)) client.connect().catch(() => {}) // if this fails, 'end' comes again
      }
      setTimeout(reconnect, RECONNECT_MS).unref()
    })
  }

  #notify(text: string): void {
    this.#messages.addNotice({ ...ownNotice(text), isCutOff: this.#lostClients.size > 0 })
  }

  #openOnServer(): Promise<Redis> {
    const { config, endpoint, database } = this.connections.session
    const options = clientOptions(config, endpoint, database)
    return openClient(config, { ...options, maxRetriesPerRequest: null })
  }

  /** Each node of a cluster passes on the messages of all. When the one that we ask is lost, we ask the next. */
  async #openOnNode(): Promise<Redis> {
    const { config, endpoint } = this.connections.session
    const { redisOptions } = clusterOptions(config, endpoint)
    const [first] = await this.connections.useLiveNodes(undefined, async (nodes) => nodes)
    const { host, port } = first!.options
    const client = await openClient(config, {
      ...redisOptions,
      host,
      port,
      maxRetriesPerRequest: null,
    })
    client.options.retryStrategy = (attempt) => {
      const nodes = this.connections.clusterSeeds
      Object.assign(client.options, nodes[attempt % nodes.length])
      return reconnectAfterMs(attempt)
    }
    return client
  }

  #hangUp(): void {
    for (const client of [this.#client, ...(this.#masterClients ?? [])]) client?.disconnect()
    this.#client = undefined
    this.#masterClients = undefined
    clearTimeout(this.#masterWatch)
    this.#masterWatch = undefined
    this.#lostClients.clear()
  }
}

function ownNotice(message: string): RedisPubsubMessage {
  return { channel: '(ketrel)', message, pattern: false, timestamp: Date.now() }
}

function listen(client: Redis, name: string): Promise<unknown> {
  const channel = name.slice(2)
  return name.startsWith('p:') ? client.psubscribe(channel) : client.subscribe(keyWord(channel))
}

function without(nodes: readonly Redis[], others: readonly Redis[]): Redis[] {
  const ids = new Set(others.map(nodeId))
  return nodes.filter((node) => !ids.has(nodeId(node)))
}

function nameOf(channel: string, isPattern: boolean): string {
  return `${isPattern ? 'p' : 's'}:${channel}`
}

function messageText(payload: Buffer): string {
  if (payload.length <= MESSAGE_MAX_BYTES) return displayRedisKey(encodeKey(payload))
  const head = payload.subarray(0, MESSAGE_MAX_BYTES).toString()
  return `${head}… (${payload.length.toLocaleString('en-US')} bytes, truncated)`
}
