// What Ketrel does on OpenSearch and Elasticsearch. They have no sessions: each call is an HTTP request of its
// own, and several travel at the same time.

import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type {
  OsAlias,
  OsFieldStats,
  OsIlmPolicy,
  OsMappingNode,
  OsOverview,
  OsRawResponse,
  OsSearchResult,
  OsSqlResult,
} from '../../shared/opensearch/records'
import type { EngineDriver } from '../driver'
import { OpenSearchConnection } from './connection'
import { readFieldStats, type FieldStatsRequest } from './field-stats'
import { jsonAnswer } from './json-answer'
import { readLifecyclePolicies } from './lifecycle-policies'
import { readMapping } from './mapping'
import { readAliases, readOverview } from './overview'
import { sendRawRequest, type RawRequest } from './raw-request'
import { search, type SearchRequest } from './search'
import { runSql, type SqlRequest } from './sql'

/**
 * Holds for clusterStatus alone. The other methods here set no limit of their own.
 */
const STATUS_TIMEOUT_MS = 5_000

/**
 * Holds one connection and hands it to the functions that do the work, so this class keeps no
 * other state. Only the cluster's status and the creating and deleting of an index are written out
 * here.
 */
export class OpenSearchDriver implements EngineDriver {
  readonly #connection: OpenSearchConnection

  constructor(options?: { maxResponseBytes?: number }) {
    this.#connection = new OpenSearchConnection(options)
  }

  connect(config: ConnectionConfig, timeoutMs?: number, signal?: AbortSignal): Promise<string> {
    return this.#connection.connect(config, timeoutMs, signal)
  }

  disconnect(): Promise<void> {
    return this.#connection.disconnect()
  }

  /**
   * Thanks to filter_path the answer holds nothing but the status, such as {"status":"green"}.
   * Null means a JSON answer without a status. An answer that is not JSON throws.
   */
  async clusterStatus(): Promise<string | null> {
    const answer = await this.#connection.send(
      { method: 'GET', path: '/_cluster/health', query: { filter_path: 'status' } },
      { timeoutMs: STATUS_TIMEOUT_MS },
    )
    const { status } = jsonAnswer(answer)
    return typeof status === 'string' ? status : null
  }

  overview(): Promise<OsOverview> {
    return readOverview(this.#connection)
  }

  mapping(index: string): Promise<OsMappingNode> {
    return readMapping(this.#connection, index)
  }

  search(request: SearchRequest): Promise<OsSearchResult> {
    // This calls the imported function of the same name, not the method itself.
    return search(this.#connection, request)
  }

  sql(request: SqlRequest): Promise<OsSqlResult> {
    return runSql(this.#connection, request)
  }

  request(request: RawRequest): Promise<OsRawResponse> {
    return sendRawRequest(this.#connection, request)
  }

  /** Never fails, also when nothing of that id is under way. */
  cancel(requestId: string): Promise<void> {
    return this.#connection.cancel(requestId)
  }

  aliases(): Promise<OsAlias[]> {
    return readAliases(this.#connection)
  }

  ilm(): Promise<OsIlmPolicy[]> {
    return readLifecyclePolicies(this.#connection)
  }

  fieldStats(request: FieldStatsRequest): Promise<OsFieldStats[]> {
    return readFieldStats(this.#connection, request)
  }

  async createIndex(
    name: string,
    body?: string, // JSON
  ): Promise<{ acknowledged: boolean; index: string }> {
    // Has to come before the request, so that a read-only connection sends nothing. As the method
    // is async, the error reaches the caller as a rejected promise.
    this.#connection.assertWritable()
    // A slash in the name becomes %2F, so the name stays one segment of the path.
    const path = `/${encodeURIComponent(name)}`
    const answer = await this.#connection.send({ method: 'PUT', path, body })
    // If the answer does not name the index, the name that was asked for is returned. Anything but
    // a plain true counts as not acknowledged.
    const { acknowledged, index } = jsonAnswer(answer)
    return {
      acknowledged: acknowledged === true,
      index: typeof index === 'string' ? index : name,
    }
  }

  async deleteIndex(name: string): Promise<{ acknowledged: boolean }> {
    // Checked before sending, as in createIndex.
    this.#connection.assertWritable()
    const path = `/${encodeURIComponent(name)}`
    const answer = await this.#connection.send({ method: 'DELETE', path })
    // A foreign page throws in jsonAnswer, so it is not mistaken for a deletion that was not
    // acknowledged.
    return { acknowledged: jsonAnswer(answer).acknowledged === true }
  }
}
