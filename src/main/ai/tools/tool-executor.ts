// Runs the model's reads on the active connection. Only what reads is sent, and whatever goes wrong is an
// answer that the model can act on.

import { randomUUID } from 'node:crypto'
import { isAgentReadSql } from '../../../shared/ai/is-agent-read-sql'
import { modelReadRefusal } from '../../../shared/ai/model-read-refusal'
import { isSqlEngine } from '../../../shared/engines/engine-caps'
import { serverText } from '../../../shared/errors/written-by-routine'
import { errorForModel } from '../../../shared/redaction/error-for-model'
import { withSourceNames } from '../../../shared/masking/source-names-in-sql'
import { openHits } from '../../../shared/opensearch/open-hits'
import { isReadOnlyOsSql } from '../../../shared/opensearch/read-policy'
import type { OsSqlResult } from '../../../shared/opensearch/records'
import type { WorkerReply } from '../../../shared/protocol/worker-response'
import { openRows } from '../../../shared/results/open-rows'
import type { ColumnMeta } from '../../../shared/results/query-result'
import type { SentRequest } from '../../../shared/protocol/worker-request'
import type { DatabaseSession } from '../../session/database-session'
import type { StatementOrigin } from '../../session/statement-origin'
import type { SettingsStore } from '../../store/store'
import type { ChatGuard } from '../actions/run-agent-action'
import { maskDocumentForAi, maskRowsForAi, namesForAi } from '../mask-outgoing-rows'
import { releasedTexts } from '../released-texts'
import { isReadOnlyRedisCommand } from './is-read-only-redis-command'
import { maskAggregations, maskSortValues } from './mask-aggregations'
import { maskRedisReply } from './mask-redis-reply'
import { AI_TOOL_MAX_ROWS, capAiToolJson, rowRecord, serializeAiToolRows } from './tool-result'

export interface ToolChat {
  /**
   * May the chat read the active connection? Asked once no connect is under way, and again before the
   * answer goes out, since the user may have connected elsewhere meanwhile.
   */
  readonly guard?: ChatGuard | undefined
  /** When it aborts, the running read is stopped on the server too. */
  readonly signal?: AbortSignal | undefined
  /** The texts that an error may quote, since the model has them. */
  readonly released?: readonly string[] | undefined
}

/** Always answers with a JSON text. */
export type AiToolExecutor = (
  name: string,
  args: Record<string, unknown>,
  chat?: ToolChat,
) => Promise<string>

interface Parts {
  readonly session: Pick<DatabaseSession, 'origin' | 'sessionEpoch' | 'callWorker'>
  readonly settings: Pick<SettingsStore, 'read'>
}

interface ToolCall {
  readonly args: Record<string, unknown>
  readonly origin: StatementOrigin | undefined
  readonly signal: AbortSignal | undefined
}

const CONNECTION_CHANGED = 'the active connection changed while it was read'

export function createAiToolExecutor({ session, settings }: Parts): AiToolExecutor {
  const tools: Record<string, (call: ToolCall) => Promise<string>> = {
    query_database: queryDatabase,
    redis_command: redisCommand,
    os_search: osSearch,
    os_sql: osSql,
  }

  return async (name, args, { guard, signal, released = releasedTexts(args) } = {}) => {
    const tool = Object.hasOwn(tools, name) ? tools[name] : undefined
    if (!tool) return failed(`unknown tool ${name}`)
    try {
      const origin = await session.origin()
      const epoch = session.sessionEpoch
      const refusal = async () => {
        const reason = await guard?.()
        return reason ?? (session.sessionEpoch === epoch ? undefined : CONNECTION_CHANGED)
      }
      const before = await refusal()
      if (before !== undefined) return failed(`rejected: ${before}`)
      const answer = await tool({ args, origin, signal })
      const after = await refusal()
      return after === undefined ? answer : failed(`rejected: ${after}`)
    } catch (error) {
      return failed(errorForModel(serverText(error), released))
    }
  }

  async function queryDatabase({ args, origin, signal }: ToolCall): Promise<string> {
    if (!origin || !isSqlEngine(origin.engine)) return failed('no SQL connection')
    const sql = textOf(args.sql)
    if (sql === '') return failed('missing sql arg')
    if (!isAgentReadSql(sql, origin.engine)) {
      return failed('rejected: only SELECT / EXPLAIN / SHOW / WITH / VALUES / TABLE allowed')
    }
    const refusal = modelReadRefusal(sql, origin.engine)
    if (refusal !== undefined) return failed(`rejected: ${refusal}`)
    const runId = randomUUID()
    const request = { kind: 'aiQuery', sql, reader: 'model', runId } as const
    const reply = await read(request, 'queryResult', signal, { kind: 'cancelAux', runId })
    const { columns, rows, rowCount, truncated } = openRows(reply.result)
    return serializeAiToolRows({
      columns: namesForAi(settings, origin.connectionId, columns),
      rows: maskRowsForAi(settings, origin.connectionId, columns, rows),
      rowCount,
      isCut: truncated,
    })
  }

  async function redisCommand({ args, origin }: ToolCall): Promise<string> {
    if (origin?.engine !== 'redis') return failed('no redis connection')
    const parts = Array.isArray(args.parts) ? args.parts.map(String) : []
    if (parts.length === 0) return failed('parts required')
    if (!isReadOnlyRedisCommand(parts)) {
      const command = parts.slice(0, 2).filter(Boolean).join(' ')
      return failed(`rejected: ${command} is not in the read-only allow-list`)
    }
    const { result } = await session.callWorker({ kind: 'redisCommand', parts }, 'redisCommand')
    const { command, args: words, durationMs } = result
    const reply = maskRedisReply(parts, result.reply, (name, value) =>
      maskDocumentForAi(settings, origin.connectionId, value, name),
    )
    return capAiToolJson({ command, args: words, reply, durationMs })
  }

  async function osSearch({ args, origin, signal }: ToolCall): Promise<string> {
    if (origin?.engine !== 'opensearch') return failed('no opensearch connection')
    const [index, body] = [textOf(args.index), textOf(args.body)]
    if (index === '' || body === '') return failed('index + body required')
    const requestId = randomUUID()
    const request = { kind: 'osSearch', index, body, size: AI_TOOL_MAX_ROWS, requestId } as const
    const cancel = { kind: 'osCancel', requestId } as const
    const { result } = await read(request, 'osSearch', signal, cancel)
    const { total, took, hits, fields, aggregations } = openHits(result)
    const maskAs = (value: unknown, name: string) =>
      maskDocumentForAi(settings, origin.connectionId, value, name)
    // Each part of a path may be what the user has marked: `owner.nickname.keyword`.
    const mask = (name: string, value: unknown) =>
      [...new Set([name, ...name.split('.')])].reduce(maskAs, value)
    const first = hits.slice(0, AI_TOOL_MAX_ROWS)
    const told = first.map(({ index, id, score, source, sort }) => ({
      index,
      id,
      score,
      source,
      sort,
    }))
    const shown = maskSortValues(body, told, mask)
    return capAiToolJson({
      total,
      took,
      hits: mask('', shown),
      fields,
      ...(aggregations != null && { aggregations: maskAggregations(body, aggregations, mask) }),
    })
  }

  async function osSql({ args, origin, signal }: ToolCall): Promise<string> {
    if (origin?.engine !== 'opensearch') return failed('no opensearch connection')
    const query = textOf(args.query)
    if (query === '') return failed('query required')
    if (!isReadOnlyOsSql(query)) return failed('only a single SELECT / SHOW / DESCRIBE allowed')
    const requestId = randomUUID()
    const request = { kind: 'osSql', query, requestId } as const
    const cancel = { kind: 'osCancel', requestId } as const
    const { columns, rows, durationMs } = (await read(request, 'osSql', signal, cancel)).result
    const names = columns.map(({ name }) => name)
    return capAiToolJson({
      rowCount: rows.length,
      columns,
      rows: maskRowsForAi(
        settings,
        origin.connectionId,
        withSourceNames(query, { columns: columns.map(withType) }).columns,
        rows.slice(0, AI_TOOL_MAX_ROWS),
      ).map((row) => rowRecord(names, row)),
      durationMs,
      truncated: rows.length > AI_TOOL_MAX_ROWS,
    })
  }

  /** Sends the read, and `cancel` after it when the chat ends first. */
  async function read<Kind extends WorkerReply['kind']>(
    request: SentRequest,
    expected: Kind,
    signal: AbortSignal | undefined,
    cancel: SentRequest,
  ): Promise<Extract<WorkerReply, { kind: Kind }>> {
    signal?.throwIfAborted()
    const stop = () => {
      session.callWorker(cancel, 'cancelled').catch(() => {}) // nobody waits for the read any more
    }
    signal?.addEventListener('abort', stop)
    try {
      return await session.callWorker(request, expected)
    } finally {
      signal?.removeEventListener('abort', stop)
    }
  }
}

function withType({ name, type }: OsSqlResult['columns'][number]): ColumnMeta {
  return { name, dataTypeID: 0, dataTypeName: type }
}

function failed(error: string): string {
  return JSON.stringify({ error })
}

function textOf(arg: unknown): string {
  return typeof arg === 'string' ? arg : ''
}
