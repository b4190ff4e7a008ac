// The open connection to a cluster: who may write, which requests are under way, and how they are stopped.

import type { Client } from '@opensearch-project/opensearch'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { beforeSending, ConnectionLostError } from '../../shared/errors/connection-lost'
import { isRecord } from '../../shared/is-record'
import { OS_READ_ONLY_MESSAGE } from '../../shared/opensearch/read-policy'
import { planOpenSearchConnection } from './connection-plan'
import { createOpenSearchClient } from './create-client'
import { exchange, type OsAnswer, type OsRequest } from './exchange'
import { MAX_RESPONSE_BYTES } from './read-capped-text'
import { isForbidden, isUnknownLogin } from './response-error'

const DEFAULT_TIMEOUT_MS = 60_000
const PROBE_TIMEOUT_MS = 10_000
const HOUSEKEEPING_TIMEOUT_MS = 5_000
const MOST_OPEN_CURSORS = 16

interface Session {
  readonly client: Client
  readonly version: string
  readonly readOnly: boolean
  readonly isServerless: boolean // AWS's serverless service answers only for its indexes
  readonly timeoutMs: number
  /** Results that the server holds for the next page, the oldest first. */
  readonly cursors: Set<string>
}

export interface SendOptions {
  readonly timeoutMs?: number | undefined // none or 0 for the connection's own
  readonly requestId?: string | undefined // under which it can be cancelled
  /** Lists and mappings of a large cluster are needed whole. */
  readonly isUncapped?: boolean
  readonly asText?: boolean | undefined
}

export class OpenSearchConnection {
  readonly #maxBytes: number
  readonly #running = new Map<string, AbortController>()
  #unnamedRequests = 0
  #session: Session | undefined
  /**
   * The cluster has refused the login since the connect. Each request would send it again, and many accounts are locked
   * after a few refusals. So this connection counts as lost, and the one attempt to open it anew tells.
   */
  #isRefused = false

  constructor({ maxResponseBytes = MAX_RESPONSE_BYTES } = {}) {
    this.#maxBytes = maxResponseBytes
  }

  /** Resolves to the server's version. */
  async connect(config: ConnectionConfig, timeoutMs = 0, signal?: AbortSignal): Promise<string> {
    await this.disconnect()
    const plan = planOpenSearchConnection(config)
    const client = await createOpenSearchClient(config, plan)
    const isServerless = plan.sigv4?.service === 'aoss'
    try {
      const version = await readVersion(client, isServerless, signal)
      this.#session = {
        client,
        version,
        isServerless,
        readOnly: config.readOnly,
        timeoutMs: timeoutMs > 0 ? timeoutMs : DEFAULT_TIMEOUT_MS,
        cursors: new Set(),
      }
      return version
    } finally {
      if (!this.#session) close(client)
    }
  }

  async disconnect(): Promise<void> {
    for (const running of this.#running.values()) running.abort()
    this.#running.clear()
    const session = this.#session
    this.#session = undefined
    const isRefused = this.#isRefused
    this.#isRefused = false
    if (!session) return
    if (isRefused) session.cursors.clear()
    await Promise.all([...session.cursors].map((cursor) => closeCursor(session.client, cursor)))
    close(session.client)
  }

  get open(): Session {
    if (!this.#session) throw new Error('not connected')
    return this.#session
  }

  assertWritable(): void {
    if (this.open.readOnly) throw new Error(OS_READ_ONLY_MESSAGE)
  }

  /** Fails with a `ResponseError` when the cluster refuses. */
  async send(request: OsRequest, options: SendOptions = {}): Promise<OsAnswer> {
    const { client, timeoutMs } = this.open
    if (this.#isRefused) await beforeSending(refuse)
    const { requestId } = options
    const key = requestId ?? `auto-${++this.#unnamedRequests}`
    const running = new AbortController()
    this.#running.set(key, running)
    try {
      return await exchange(client, request, {
        timeoutMs: options.timeoutMs || timeoutMs,
        maxBytes: options.isUncapped ? Infinity : this.#maxBytes,
        signal: running.signal,
        opaqueId: requestId && opaqueIdOf(requestId),
        asText: options.asText,
      })
    } catch (error) {
      if (client === this.#session?.client) this.#isRefused ||= isUnknownLogin(error)
      throw error
    } finally {
      if (this.#running.get(key) === running) this.#running.delete(key)
    }
  }

  /** Reads a whole list or mapping. */
  read(path: string, query?: Record<string, string>, options?: SendOptions): Promise<OsAnswer> {
    return this.send({ method: 'GET', path, query }, { ...options, isUncapped: true })
  }

  /** A search goes on in the cluster when its request ends, so its tasks are cancelled as well. */
  async cancel(requestId: string): Promise<void> {
    this.#running.get(requestId)?.abort()
    this.#running.delete(requestId)
    const client = this.#session?.client
    if (!client) return
    const listing = { detailed: 'true', actions: '*search*' }
    const tasks = await keepHouse(client, { method: 'GET', path: '/_tasks', query: listing })
      .then((body) => tasksOf(body, opaqueIdOf(requestId)))
      .catch(() => [])
    await Promise.allSettled(
      tasks.map((id) =>
        keepHouse(client, { method: 'POST', path: `/_tasks/${encodeURIComponent(id)}/_cancel` }),
      ),
    )
  }

  /**
   * Replaces the `used` cursor of an SQL result by that of its next page. Closes the oldest cursors when
   * too many are open.
   */
  turnCursor(used: string | undefined, next: string | null): void {
    const { client, cursors } = this.open
    if (used) cursors.delete(used)
    if (!next) return
    cursors.delete(next)
    cursors.add(next) // as the newest
    for (const oldest of cursors) {
      if (cursors.size <= MOST_OPEN_CURSORS) break
      cursors.delete(oldest)
      void closeCursor(client, oldest)
    }
  }
}

async function refuse(): Promise<never> {
  throw new ConnectionLostError('the cluster refused the login')
}

async function readVersion(
  client: Client,
  isServerless: boolean,
  signal: AbortSignal | undefined,
): Promise<string> {
  const limits = { timeoutMs: PROBE_TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES }
  const options = { ...limits, ...(signal && { signal }) }
  if (isServerless) {
    const query = { format: 'json', h: 'index' }
    await exchange(client, { method: 'GET', path: '/_cat/indices', query }, options)
    return 'serverless'
  }
  const answer = exchange(client, { method: 'GET', path: '/' }, options)
  const { body } = await answer.catch((error: unknown) => {
    if (isKnownLogin(error)) return { body: { version: { number: 'unknown' } } }
    throw error
  })
  const version = isRecord(body) && isRecord(body.version) ? body.version.number : undefined
  if (typeof version === 'string' && version !== '') return version
  throw new Error('The server answered, but it is not OpenSearch (no version in its reply)')
}

/** Whether the security plugin has let the login in, but its role may not ask what the cluster is. */
function isKnownLogin(error: unknown): boolean {
  const reported = isForbidden(error) && isRecord(error.body) ? error.body.error : undefined
  return (
    isRecord(reported) && /^no permissions for | is unauthorized for /.test(String(reported.reason))
  )
}

function opaqueIdOf(requestId: string): string {
  return `ketrel-${requestId}`
}

function tasksOf(body: unknown, opaqueId: string): string[] {
  const nodes = isRecord(body) && isRecord(body.nodes) ? Object.values(body.nodes) : []
  return nodes.flatMap((node) => {
    const tasks = isRecord(node) && isRecord(node.tasks) ? Object.entries(node.tasks) : []
    return tasks.flatMap(([id, task]) =>
      isRecord(task) && isRecord(task.headers) && task.headers['X-Opaque-Id'] === opaqueId
        ? [id]
        : [],
    )
  })
}

async function closeCursor(client: Client, cursor: string): Promise<void> {
  const body = JSON.stringify({ cursor })
  await keepHouse(client, { method: 'POST', path: '/_plugins/_sql/close', body }).catch(() => {})
}

async function keepHouse(client: Client, request: OsRequest): Promise<unknown> {
  const limits = { timeoutMs: HOUSEKEEPING_TIMEOUT_MS, maxBytes: MAX_RESPONSE_BYTES }
  return (await exchange(client, request, limits)).body
}

/** Not awaited: the client looks only once a second whether its last requests have ended. */
function close(client: Client): void {
  void client.close().catch(() => {})
}
