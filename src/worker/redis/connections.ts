// The open connections to one Redis deployment: one for each database in use, or one client for a cluster.
// Whoever needs one borrows it for as long as a piece of work takes, so that none is closed under it.

import type { Cluster, Redis } from 'ioredis'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { clientOptions, clusterOptions } from './client-options'
import { isLost, send, type RedisClient } from './commands'
import { parseRedisEndpoint, type Address, type Endpoint } from './endpoint'
import { openClient, openCluster } from './open-client'
import { readAnnouncedNodes, reachesAnnouncedNodes } from './announced-nodes'
import { asText } from './replies'

const IDLE_MS = 300_000
const SWEEP_EVERY_MS = 60_000

export interface OpenSession {
  readonly config: ConnectionConfig
  readonly endpoint: Endpoint
  readonly database: number // the connection's own
}

interface OpenDatabase {
  readonly client: Promise<Redis>
  borrowers: number
  lastUsed: number
}

export class RedisConnections {
  #session: OpenSession | undefined
  #cluster: Cluster | undefined
  #nodeLosses = 0
  #mendedLosses = 0
  readonly #databases = new Map<number, OpenDatabase>()
  #sweep: NodeJS.Timeout | undefined

  async connect(config: ConnectionConfig): Promise<void> {
    this.disconnect()
    const endpoint = parseRedisEndpoint(config.host, config.port, config.redis)
    const session = { config, endpoint, database: databaseNumber(config.database) }
    this.#session = session
    if (endpoint.kind === 'cluster') {
      return this.#joinCluster(session).catch(async (error: unknown) => {
        throw isLost(error) ? ((await whyUnreachable(session)) ?? error) : error
      })
    }
    const client = await this.#open(session, session.database).client
    if (endpoint.kind !== 'tcp' || !(await isOfCluster(client))) return
    const nodes = await readAnnouncedNodes(client, endpoint.address.host).catch(() => [])
    if (!reachesAnnouncedNodes(endpoint.address, nodes)) return
    try {
      await this.#joinCluster(session)
      this.#databases.clear()
      client.disconnect()
    } catch {
      // The one server that was named answers, whatever is wrong with the others.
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

  /** Its number: without one, the connection's own. Throws where there is no such database. */
  requireDatabase(database: number | undefined): number {
    const number = database ?? this.session.database
    if (this.isCluster && number !== 0) {
      throw new Error('Redis Cluster has a single database (db0)')
    }
    return number
  }

  async use<Outcome>(
    database: number | undefined,
    work: (client: RedisClient) => Promise<Outcome>,
  ): Promise<Outcome> {
    const number = this.requireDatabase(database)
    if (this.#cluster) return work(this.#cluster)
    const open = this.#databases.get(number) ?? this.#open(this.session, number)
    open.borrowers++
    try {
      return await work(await open.client)
    } finally {
      open.borrowers--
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

  /** Where the commands go that concern the server and no key. */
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
    const client = openClient(clientOptions(config, endpoint, database)).then((opened) => {
      if (this.#session === session) return opened
      opened.disconnect()
      throw new Error('not connected')
    })
    const open: OpenDatabase = { client, borrowers: 0, lastUsed: Date.now() }
    this.#databases.set(database, open)
    client.catch(() => {
      if (this.#databases.get(database) === open) this.#databases.delete(database)
    })
    this.#sweep ??= setInterval(() => void this.closeIdle(), SWEEP_EVERY_MS).unref()
    return open
  }

  async #joinCluster(session: OpenSession): Promise<void> {
    const { config, endpoint } = session
    const cluster = await openCluster(clusterSeeds(endpoint), clusterOptions(config, endpoint))
    if (this.#session !== session) {
      cluster.disconnect()
      throw new Error('not connected')
    }
    cluster.on('-node', () => {
      this.#nodeLosses++
    })
    this.#cluster = cluster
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

function findNodes(cluster: Cluster): Promise<void> {
  return new Promise((resolve, reject) => {
    cluster.refreshSlotsCache((cause) => {
      if (cause) reject(new ConnectionLostError('no node of the cluster answers', { cause }))
      else resolve()
    })
  })
}

export function clusterSeeds(endpoint: Endpoint): readonly Address[] {
  if (endpoint.kind === 'cluster') return endpoint.nodes
  if (endpoint.kind === 'tcp') return [endpoint.address]
  throw new Error('not a cluster endpoint')
}

export function nodeId({ options: { host, port } }: Redis): string {
  return `${host ?? ''}:${port ?? ''}`
}

function databaseNumber(text: string): number {
  const number = Number.parseInt(text, 10)
  return number > 0 ? number : 0
}

/** The client of a cluster only says that a node hung up, and not that its certificate was wrong. */
async function whyUnreachable({ config, endpoint }: OpenSession): Promise<unknown> {
  try {
    const client = await openClient(clientOptions(config, endpoint, 0))
    client.disconnect()
    return undefined
  } catch (error) {
    return error
  }
}

async function isOfCluster(client: Redis): Promise<boolean> {
  try {
    return asText(await send(client, ['INFO', 'server'])).includes('redis_mode:cluster')
  } catch {
    return false
  }
}
