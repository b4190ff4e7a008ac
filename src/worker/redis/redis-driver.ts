// The Redis engine of the worker: what the screens ask for, on the connections to the server.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { WorkerRequestKind, WorkerRequestOf } from '../../shared/protocol/worker-request'
import type {
  RedisAnalyzeResult,
  RedisBulkDeleteResult,
  RedisCommandResult,
  RedisGetKeyOpts,
  RedisKeyValue,
  RedisOverview,
  RedisPatternDeleteResult,
  RedisPubsubMessage,
  RedisScanResult,
  RedisSlowlogEntry,
} from '../../shared/redis/records'
import type { RedisWriteConflict, RedisWriteOp } from '../../shared/redis/write-op'
import type { EngineDriver } from '../driver'
import { answerInTime, unlessGivenUp } from '../patient-connect'
import { analyzeMemory } from './analyze-memory'
import { BlockingCommand } from './blocking-command'
import { keyWord, type RedisClient } from './commands'
import { RedisConnections } from './connections'
import {
  deleteFound,
  deleteKey,
  deleteKeys,
  findKeys,
  previewOf,
  type FoundKeys,
} from './delete-keys'
import { ReadOnlyError } from './read-only-error'
import { readKey } from './read-key'
import { readOverview } from './read-overview'
import { readSlowlog } from './read-slowlog'
import { runCommand } from './run-command'
import { scanKeys } from './scan-keys'
import { setTtl } from './set-ttl'
import { Subscriptions } from './subscriptions'
import { writeKey } from './write-key'

/**
 * The payload of a request. The method that takes it already stands for the kind, and the id plays
 * no part in the work.
 */
type Fields<Kind extends WorkerRequestKind> = Omit<WorkerRequestOf<Kind>, 'kind' | 'id'>

/**
 * Every request borrows its client or nodes from the one RedisConnections, which blocking commands
 * and subscriptions share. Changes are checked against the read-only setting first, and walks over
 * the keys carry the signal of the current AbortController, so that cancel and disconnect reach
 * them.
 */
export class RedisDriver implements EngineDriver {
  readonly #connections = new RedisConnections()
  readonly #blocking = new BlockingCommand(this.#connections)
  readonly #subscriptions = new Subscriptions(this.#connections)
  #walks = new AbortController() // stops the scans that go over all keys
  /**
   * Its id goes on counting for as long as the driver lives; found is missing once the keys were
   * used or the connection was closed.
   */
  #preview: { readonly id: number; readonly found?: FoundKeys } | undefined // of the last deletion by pattern

  async connect(
    config: ConnectionConfig,
    _timeoutMs?: number,
    signal?: AbortSignal,
  ): Promise<string> {
    // Ends what an earlier connection left running, so that connecting twice does not mix two
    // sessions.
    await this.disconnect()
    try {
      await unlessGivenUp(this.#connections.connect(config), signal)
      // The overview doubles as a first question: connecting succeeds only once the server has
      // answered it.
      return (await answerInTime(this.overview(), signal)).redisVersion
    } catch (error) {
      await this.disconnect()
      throw error
    }
  }

  async disconnect(): Promise<void> {
    this.#stopWalks()
    // Drops the keys, which belong to the old connection, but keeps the number. After preview 3
    // the next one is 4, so a late deletion with 3 is refused and cannot hit another list.
    if (this.#preview) this.#preview = { id: this.#preview.id }
    this.#blocking.end()
    this.#subscriptions.end()
    this.#connections.disconnect()
  }

  overview(): Promise<RedisOverview> {
    return readOverview(this.#connections)
  }

  scan(request: Fields<'redisScan'>): Promise<RedisScanResult> {
    // Takes no signal, so cancel does not end it; scanKeys stops by its own time budget. The field
    // silentNodes appears only when some node did not answer.
    return this.#connections.useLiveNodes(request.db, async (nodes, silentNodes) => ({
      ...(await scanKeys(nodes, request)),
      ...(silentNodes.length > 0 && { silentNodes }),
    }))
  }

  getKey(key: string, options: RedisGetKeyOpts = {}): Promise<RedisKeyValue> {
    // Read before the wait for a client: a cancel meanwhile puts a new controller in place, whose
    // signal would not be aborted.
    const { signal } = this.#walks
    return this.#connections.use(options.db, (client) => readKey(client, key, options, signal), {
      key: keyWord(key),
    })
  }

  slowlog(limit: number): Promise<RedisSlowlogEntry[]> {
    // The slow log belongs to a server and not to a database, and only the first node that answers
    // is asked.
    return this.#connections.useLiveNodes(undefined, ([first]) => readSlowlog(first!, limit))
  }

  analyze(request: Fields<'redisAnalyze'>): Promise<RedisAnalyzeResult> {
    const { signal } = this.#walks
    return this.#connections.useLiveNodes(request.db, async (nodes, silentNodes) => ({
      ...(await analyzeMemory(nodes, request, signal)),
      ...(silentNodes.length > 0 && { silentNodes }),
    }))
  }

  command(words: readonly string[], database?: number): Promise<RedisCommandResult> {
    // Does not go through #change, since only runCommand can tell from the words whether they
    // write; it checks for read-only itself.
    return runCommand(this.#connections, this.#blocking, words, database)
  }

  write(op: RedisWriteOp, database?: number): Promise<RedisWriteConflict | undefined> {
    return this.#change(op.kind, database, (client) => writeKey(client, op), op.key)
  }

  setTtl(request: Fields<'redisSetTtl'>): Promise<void> {
    return this.#change('set TTL', request.db, (client) => setTtl(client, request), request.key)
  }

  deleteKey(key: string, database?: number): Promise<void> {
    return this.#change('delete', database, (client) => deleteKey(client, key), key)
  }

  deleteKeys(keys: readonly string[], database?: number): Promise<RedisBulkDeleteResult> {
    return this.#change('delete', database, (client) => deleteKeys(client, keys))
  }

  async deleteByPattern(
    request: Fields<'redisDeleteByPattern'>,
  ): Promise<RedisPatternDeleteResult> {
    const { dryRun, preview, db } = request
    // A preview only reads, so a read-only connection allows it. Checking here refuses a deletion
    // before the long search, and before a preview is used up.
    if (!dryRun) this.#assertWritable('delete')
    // One signal serves both the search and the deletion, so a cancel during the first also holds
    // for the second.
    const { signal } = this.#walks
    const found =
      preview === undefined
        ? await this.#connections.useLiveNodes(db, async (nodes, silentNodes) => ({
            ...(await findKeys(nodes, request, signal)),
            ...(silentNodes.length > 0 && { silentNodes }),
          }))
        : this.#takePreview(preview)
    if (dryRun) {
      // The first preview gets 1, the next 2, and each replaces the one before, whose id is then
      // refused.
      this.#preview = { id: (this.#preview?.id ?? 0) + 1, found }
      return previewOf(found, this.#preview.id)
    }
    return this.#connections.use(db, (client) => deleteFound(client, found, signal))
  }

  /** Returns the keys that the user's preview has counted. Keys that were added since are not deleted. */
  #takePreview(id: number): FoundKeys {
    const found = this.#preview?.id === id ? this.#preview.found : undefined
    if (!found) throw new Error('Nothing was deleted: the preview is out of date. Preview again.')
    // Cleared before the deletion starts, so a preview serves once, even if that deletion fails
    // halfway.
    this.#preview = { id }
    return found
  }

  /** Stops whatever goes over all keys, and the command that waits on the server. */
  cancel(): void {
    this.#stopWalks()
    this.#blocking.cancel()
  }

  setPubsubListener(listener: (message: RedisPubsubMessage) => void): void {
    this.#subscriptions.listener = listener
  }

  subscribe(channel: string, isPattern: boolean): Promise<void> {
    return this.#subscriptions.subscribe(channel, isPattern)
  }

  unsubscribe(channel: string, isPattern: boolean): Promise<void> {
    return this.#subscriptions.unsubscribe(channel, isPattern)
  }

  /**
   * Being async, it turns the read-only error into a rejected promise, and work is then never
   * called.
   */
  async #change<Outcome>(
    what: string,
    database: number | undefined,
    work: (client: RedisClient) => Promise<Outcome>,
    key?: string,
  ): Promise<Outcome> {
    this.#assertWritable(what)
    // Compared with undefined because the empty string is a valid key in Redis.
    const word = key === undefined ? undefined : keyWord(key)
    return this.#connections.use(database, work, { isChange: true, key: word })
  }

  #assertWritable(what: string): void {
    if (this.#connections.session.config.readOnly) throw new ReadOnlyError(what)
  }

  #stopWalks(): void {
    this.#walks.abort()
    // An aborted controller stays aborted; without a new one, every later walk would stop at once.
    this.#walks = new AbortController()
  }
}
