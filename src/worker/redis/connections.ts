// The open connections to one Redis deployment: one for each database in use, or one client for a cluster.
// Whoever needs one borrows it for as long as a piece of work takes, so that none is closed under it.

import type { Cluster, Redis } from 'ioredis'
import type { Socket } from 'node:net'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { answerInTime } from '../patient-connect'
import { clientOptions, clusterOptions, reconnectAfterMs } from './client-options'
import { isLost, send, type RedisClient, type Word } from './commands'
import { parseRedisEndpoint, type Address, type Endpoint } from './endpoint'
import { isRefusal } from './is-refusal'
import { nodeId, nodeState, requireNodeOf } from './node-state'
import { openClient, openCluster } from './open-client'
import { readAnnouncedNodes, reachesAnnouncedNodes } from './announced-nodes'
import { asText } from './replies'
import { readInfo, type ServerInfo } from './server-facts'

const IDLE_MS = 300_000
const SWEEP_EVERY_MS = 60_000
const LOOK_EVERY_MS = 3_000
const SILENT = 'the server does not answer'
const SILENCE_MS = 15_000
const SILENCE_OF_TYPED_MS = 120_000 // a script may take long, but after this the page has given it up

export interface OpenSession {
  readonly config: ConnectionConfig
  readonly endpoint: Endpoint
  readonly database: number // the connection's own
}

interface OpenDatabase {
  readonly client: Promise<Redis>
  borrowers: number
  typedCommands: number // that run now
  lastUsed: number
}

export class RedisConnections {
  #session: OpenSession | undefined
  #cluster: Cluster | undefined
  readonly #knownClusters = new Map<string, readonly Address[]>() // by the server that was named
  #nodeLosses = 0
  #mendedLosses = 0
  readonly #databases = new Map<number, OpenDatabase>()
  #sweep: NodeJS.Timeout | undefined

  async connect(config: ConnectionConfig): Promise<void> {
    this.disconnect()
    const endpoint = parseRedisEndpoint(config.host, config.port, config.redis)
    const database = endpoint.kind === 'cluster' ? 0 : databaseNumber(config.database)
    const session = { config, endpoint, database }
    this.#session = session
    if (endpoint.kind === 'cluster') {
      return this.#joinCluster(session).catch(async (error: unknown) => {
        throw isLost(error) ? ((await whyUnreachable(session)) ?? error) : error
      })
    }
    let client: Redis | undefined
    try {
      client = await this.#open(session, database).client
    } catch (error) {
      if (isRefusal(error, 'select is not allowed in cluster mode') && this.isOpen(session)) {
        return this.connect({ ...config, database: '0' }) // the only one that a cluster has
      }
      client = await this.#rejoinCluster(session, error)
    }
    if (!client) return
    if (endpoint.kind !== 'tcp' || !(await answerInTime(isOfCluster(client)))) return
    const nodes = await readAnnouncedNodes(client, endpoint.address.host).catch(() => [])
    if (!reachesAnnouncedNodes(endpoint.address, nodes)) return
    try {
      await this.#joinCluster(session)
      this.#databases.clear()
      client.disconnect()
    } catch {
      // The named server answers by itself, whatever is wrong with the others.
      if (!(await isWholeCluster(client))) this.#joinOnceWhole(session, client)
    }
  }

  disconnect(): void {
    const clients = [...this.#databases.values()].map(({ client }) => client)
    const cluster = this.#cluster
    this.#session = undefined
    this.#cluster = undefined
    this.#databases.clear()
    clearInterval(this.#sweep)
    this.#sweep = undefined
    cluster?.disconnect()
    for (const client of clients) client.then((open) => open.disconnect()).catch(() => {})
  }

  /** False once another connection was opened, or none is left. */
  isOpen(session: OpenSession): boolean {
    return this.#session === session
  }

  get isCluster(): boolean {
    return this.#cluster !== undefined
  }

  /** Throws without a connection. */
  get session(): OpenSession {
    if (!this.#session) throw new Error('not connected')
    return this.#session
  }

  /**
   * Returns the database's number; by default that of the saved connection. Throws for another one than 0
   * on a cluster.
   */
  requireDatabase(database: number | undefined): number {
    const number = database ?? this.session.database
    if (this.isCluster && number !== 0) {
      throw new Error('Redis Cluster has a single database (db0)')
    }
    return number
  }

  /**
   * `key` is what the work is about: on a cluster, nothing is sent to a node that does not answer. `isTyped`: the user
   * typed the command, which may take the server long.
   */
  async use<Outcome>(
    database: number | undefined,
    work: (client: RedisClient) => Promise<Outcome>,
    {
      isChange = false,
      isTyped = false,
      key,
    }: { isChange?: boolean; isTyped?: boolean; key?: Word | undefined } = {},
  ): Promise<Outcome> {
    const number = this.requireDatabase(database)
    if (this.#cluster) {
      if (key !== undefined) await requireNodeOf(this.#cluster, key, isChange)
      return work(this.#cluster).catch(async (error: unknown) => {
        const isOneNode = isLost(error) && (await this.#hasSilentNode())
        throw isOneNode ? ofSilentNode(error, isChange) : error
      })
    }
    const open = this.#databases.get(number) ?? this.#open(this.session, number)
    open.borrowers++
    if (isTyped) open.typedCommands++
    try {
      const client = await open.client
      return await unlessSilent(client, work(client), () => open.typedCommands > 0)
    } catch (error) {
      if (isRefusal(error, 'moved ')) throw onOtherNode(error)
      throw isUnanswered(error) ? new ConnectionLostError(SILENT, { cause: error }) : error
    } finally {
      open.borrowers--
      if (isTyped) open.typedCommands--
      open.lastUsed = Date.now()
    }
  }

  /** Every server that holds keys of the database, always in the same order. */
  useNodes<Outcome>(
    database: number | undefined,
    work: (nodes: readonly Redis[]) => Promise<Outcome>,
  ): Promise<Outcome> {
    const cluster = this.#cluster
    if (!cluster) return this.use(database, (client) => work([client as Redis]))
    return this.#masters(cluster).then(work)
  }

  /** As `useNodes`, for reading what there is: also names the servers of a cluster that do not answer. */
  async useLiveNodes<Outcome>(
    database: number | undefined,
    work: (nodes: readonly Redis[], silentNodes: readonly string[]) => Promise<Outcome>,
  ): Promise<Outcome> {
    const cluster = this.#cluster
    if (!cluster) return this.use(database, (client) => work([client as Redis], []))
    this.requireDatabase(database)
    let masters = await this.#masters(cluster)
    let states = await Promise.all(masters.map(nodeState))
    if (states.includes('lost')) {
      // A connection may have broken while nobody used it. By now it is opened anew.
      masters = await this.#masters(cluster)
      states = await Promise.all(masters.map(nodeState))
    }
    const live = masters.filter((_, index) => states[index] === 'live')
    if (live.length === 0) throw new ConnectionLostError('no node of the cluster answers')
    return work(live, masters.filter((node) => !live.includes(node)).map(nodeId))
  }

  /**
   * Whether only some nodes of the cluster are silent. Then the connection to the cluster itself is not
   * lost.
   */
  async #hasSilentNode(): Promise<boolean> {
    const count = this.useLiveNodes(0, async (_, silentNodes) => silentNodes.length)
    return (await count.catch(() => 0)) > 0
  }

  /**
   * The addresses through which another client can join the cluster, even when the nodes that the user
   * named are down.
   */
  get clusterSeeds(): readonly Address[] {
    const nodes = this.#cluster?.nodes() ?? []
    const known = nodes.map(({ options: { host = '', port = 0 } }) => ({ host, port }))
    return [...seedsOf(this.session.endpoint), ...known]
  }

  /** As far as we know them without asking; undefined without a cluster. */
  get masterAddresses(): readonly Address[] | undefined {
    const masters = this.#cluster?.nodes('master')
    return masters?.map(({ options: { host = '', port = 0 } }) => ({ host, port }))
  }

  /** The nodes of a cluster that may become masters. */
  get replicas(): readonly Redis[] {
    return this.#cluster?.nodes('slave') ?? []
  }

  /** Runs `work` on the first server, for commands that concern the server and no key. */
  async useFirstNode<Outcome>(
    database: number | undefined,
    work: (client: Redis) => Promise<Outcome>,
  ): Promise<Outcome> {
    this.requireDatabase(database)
    return this.useNodes(database, ([first]) => work(first!))
  }

  /** Resolves to how many were closed. */
  async closeIdle(now = Date.now(), idleMs = IDLE_MS): Promise<number> {
    const idle = [...this.#databases].filter(
      ([database, { borrowers, lastUsed }]) =>
        database !== this.#session?.database && borrowers === 0 && now - lastUsed >= idleMs,
    )
    for (const [database] of idle) this.#databases.delete(database)
    for (const [, { client }] of idle) (await client).disconnect()
    return idle.length
  }

  #open(session: OpenSession, database: number): OpenDatabase {
    const { config, endpoint } = session
    const client = openClient(config, {
      ...clientOptions(config, endpoint, database),
      retryStrategy: (attempt) =>
        reconnectAfterMs(attempt, { isFirst: database === session.database }),
    }).then((opened) => {
      opened.setMaxListeners(0) // all who use it wait for its end
      if (this.#session === session) return opened
      opened.disconnect()
      throw new Error('not connected')
    })
    const open: OpenDatabase = { client, borrowers: 0, typedCommands: 0, lastUsed: Date.now() }
    this.#databases.set(database, open)
    client.catch(() => {
      if (this.#databases.get(database) === open) this.#databases.delete(database)
    })
    this.#sweep ??= setInterval(() => void this.closeIdle(), SWEEP_EVERY_MS).unref()
    return open
  }

  /** The one server that was named may be down while its cluster, which we know from before, goes on. */
  async #rejoinCluster(session: OpenSession, error: unknown): Promise<undefined> {
    const nodes = this.#knownClusters.get(serverOf(session))
    if (!isLost(error) || !nodes) throw error
    await this.#joinCluster(session, nodes).catch(() => {
      throw error
    })
  }

  /**
   * Joins the cluster as soon as it is whole, after a failover or a restart. Until then, only the keys of
   * the one server are seen.
   */
  #joinOnceWhole(session: OpenSession, client: Redis): void {
    setTimeout(async () => {
      if (!this.isOpen(session)) return
      if (await isWholeCluster(client)) await this.#joinCluster(session).catch(() => {})
      else this.#joinOnceWhole(session, client)
    }, LOOK_EVERY_MS).unref()
  }

  async #joinCluster(
    session: OpenSession,
    seeds: readonly Address[] = seedsOf(session.endpoint),
  ): Promise<void> {
    const { config, endpoint } = session
    const cluster = await openCluster(config, seeds, clusterOptions(config, endpoint))
    if (this.#session !== session) {
      cluster.disconnect()
      throw new Error('not connected')
    }
    cluster.on('-node', () => {
      this.#nodeLosses++
    })
    this.#cluster = cluster
    this.#knownClusters.set(serverOf(session), this.clusterSeeds)
  }

  /** The client forgets a node whose connection broke, and its keys would be missing without a word. */
  async #masters(cluster: Cluster): Promise<Redis[]> {
    const losses = this.#nodeLosses
    if (losses !== this.#mendedLosses) {
      await findNodes(cluster)
      this.#mendedLosses = losses // only now, since others may ask for the nodes meanwhile
    }
    const byId = cluster.nodes('master').map((node) => [nodeId(node), node] as const)
    return byId.sort(([one], [other]) => (one < other ? -1 : 1)).map(([, node]) => node)
  }
}

/** We stay on one node of a cluster whose others cannot be reached, and it says "MOVED 866 10.0.0.5:6379". */
function onOtherNode(cause: Error): Error {
  const [, , address = 'another one'] = cause.message.split(' ')
  return new Error(
    `This key belongs to another node of the cluster, ${address}, which cannot be reached from here.`,
    { cause },
  )
}

function ofSilentNode(cause: unknown, isChange: boolean): Error {
  const doubt = ' The change may or may not have been made: look at the key before you try again.'
  return new Error(
    `The node of the cluster that holds this key does not answer.${isChange ? doubt : ''}`,
    { cause },
  )
}

/**
 * Whether the client gave up because the server does not answer. Its error only says how often it has
 * tried.
 */
function isUnanswered(error: unknown): boolean {
  return error instanceof Error && error.name === 'MaxRetriesPerRequestError'
}

/**
 * Hangs up when a line stays silent although an answer is due, and the client connects anew. Nobody would be told
 * otherwise, and whoever comes later would wait on the same line.
 */
async function unlessSilent<Outcome>(
  client: Redis,
  work: Promise<Outcome>,
  isTyped: () => boolean,
): Promise<Outcome> {
  const moved = () => bytesMoved(client.stream as Socket)
  let movedBefore = moved()
  let silentMs = 0
  let check: NodeJS.Timeout | undefined
  let onEnd = () => {}
  const silence = new Promise<never>((_resolve, reject) => {
    onEnd = () => reject(new ConnectionLostError('the connection could not be opened again'))
    check = setInterval(() => {
      silentMs = moved() === movedBefore ? silentMs + SILENCE_MS : 0
      movedBefore = moved()
      if (silentMs < (isTyped() ? SILENCE_OF_TYPED_MS : SILENCE_MS)) return
      reject(new ConnectionLostError(SILENT))
      client.stream.destroy()
    }, SILENCE_MS)
  })
  client.on('end', onEnd) // the client forgets what was under way when it gives up
  try {
    return await Promise.race([work, silence])
  } finally {
    client.off('end', onEnd)
    clearInterval(check)
  }
}

/**
 * Changes while anything is on its way. A large value takes long to send, and the server says nothing until it has all of
 * it. The socket counts that as written at once, and only the queue of the system's socket tells how much still waits,
 * which lies below that of TLS.
 */
function bytesMoved(socket: Socket): string {
  const { _handle: handle } = socket as unknown as { _handle?: SocketHandle | null }
  const { writeQueueSize = 0 } = handle?._parent ?? handle ?? {}
  return `${socket.bytesRead} ${writeQueueSize}`
}

interface SocketHandle {
  readonly writeQueueSize?: number
  readonly _parent?: SocketHandle
}

function findNodes(cluster: Cluster): Promise<void> {
  return new Promise((resolve, reject) => {
    cluster.refreshSlotsCache((cause) => {
      if (cause) reject(new ConnectionLostError('no node of the cluster answers', { cause }))
      else resolve()
    })
  })
}

function seedsOf(endpoint: Endpoint): readonly Address[] {
  if (endpoint.kind === 'cluster') return endpoint.nodes
  if (endpoint.kind === 'tcp') return [endpoint.address]
  throw new Error('not a cluster endpoint')
}

function serverOf({ config: { host, port } }: OpenSession): string {
  return `${host}:${port}`
}

function databaseNumber(text: string): number {
  const number = Number.parseInt(text, 10)
  return number > 0 ? number : 0
}

/**
 * Finds out why no node of a cluster could be reached. The cluster's client only reports that a node hung
 * up, even when its certificate was wrong. An error from a node that answers comes first.
 */
async function whyUnreachable({ config, endpoint }: OpenSession): Promise<unknown> {
  const errors = await Promise.all(
    seedsOf(endpoint).map(async (address) => {
      try {
        const options = { ...clientOptions(config, endpoint, 0), ...address }
        const client = await openClient(config, options)
        client.disconnect()
        return undefined
      } catch (error) {
        return error
      }
    }),
  )
  return errors.find((error) => error && !isLost(error)) ?? errors.find(Boolean)
}

async function isOfCluster(client: Redis): Promise<boolean> {
  const { fields } = await readInfo(client, 'server').catch(() => ({ fields: {} }) as ServerInfo)
  return fields.redis_mode === 'cluster'
}

/** Whether the cluster serves all keys. An account that may not ask counts as a yes. */
async function isWholeCluster(client: Redis): Promise<boolean> {
  try {
    return !asText(await send(client, ['CLUSTER', 'INFO'])).includes('cluster_state:fail')
  } catch (error) {
    return !isLost(error)
  }
}
