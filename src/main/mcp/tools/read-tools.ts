// The tools that read: which databases there are, their structure, their rows and the notes about them.

import { agentReadSandboxed, isAgentReadSql } from '../../../shared/ai/is-agent-read-sql'
import { modelReadRefusal } from '../../../shared/ai/model-read-refusal'
import { isSqlEngine } from '../../../shared/engines/engine-caps'
import { serverText } from '../../../shared/errors/written-by-routine'
import { uniqueColumnKeys } from '../../../shared/exports/json-record'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { isSingleSqlStatement } from '../../../shared/sql/split-statements'
import { describeDbErrorSafely } from '../../ai/actions/describe-db-error-safely'
import { compactSchema } from '../../ai/prompts/compact-schema'
import { releasedTexts } from '../../ai/released-texts'
import { serializeAiToolRows } from '../../ai/tools/tool-result'
import { pickConnection, visibleConnections } from './mcp-connections'
import { textArg, type ToolCall, type ToolServices } from './tool-call'
import { ToolRefusal } from './tool-refusal'

const DEFAULT_ROWS = 200
const MAX_ROWS = 1_000
const MAX_RESULT_BYTES = 120_000
const LONGEST_CELL = 2_000
const LONGEST_ERROR = 400
const SCHEMA_KEPT_MS = 60_000

export function readTools(services: ToolServices) {
  const schemas = new Map<string, { readonly readAt: number; readonly schema: SchemaInfo }>()

  async function readSchema(connectionId: string): Promise<SchemaInfo> {
    const kept = schemas.get(connectionId)
    const readAt = Date.now()
    const keptSince = Math.max(
      readAt - SCHEMA_KEPT_MS,
      services.proposals.lastChangeOf(connectionId),
    )
    if (kept && kept.readAt > keptSince) return kept.schema
    const schema = await services.readSchema(connectionId)
    schemas.set(connectionId, { readAt, schema })
    return schema
  }

  /**
   * Turns a database error into a refusal. The database's own words help the model
   * most, as far as it may read them.
   */
  function databaseError(
    connectionId: string,
    error: unknown,
    args: ToolCall['args'],
  ): ToolRefusal {
    const message = serverText(error)
    const released = releasedTexts(args, schemas.get(connectionId)?.schema)
    const [firstLine = ''] = services
      .redact(connectionId, message, released)
      .trim()
      .split(/[\r\n]/, 1)
    const text = firstLine.slice(0, LONGEST_ERROR) || describeDbErrorSafely(message)
    return new ToolRefusal(text, { outcome: 'error' })
  }

  /** Resolves to the database's answer if the client still has the right to it when the answer arrives. */
  async function whileAllowed<Answer>(
    connectionId: string,
    needed: 'schema' | 'read',
    reading: Promise<Answer>,
    args: ToolCall['args'],
  ): Promise<Answer> {
    const [outcome] = await Promise.allSettled([reading])
    pickConnection(connectionId, services.connections(), needed)
    if (outcome.status === 'rejected') throw databaseError(connectionId, outcome.reason, args)
    return outcome.value
  }

  return {
    list_connections({ audited }: ToolCall): string {
      const visible = visibleConnections(services.connections())
      audited.rows = visible.length
      return JSON.stringify(visible)
    },

    async get_schema({ args, audited }: ToolCall): Promise<string> {
      const connection = pickConnection(args.connection, services.connections(), 'schema')
      audited.connection = connection
      const { id, engine } = connection
      if (!isSqlEngine(engine)) {
        const words = `Structure of ${engine} connections is not supported over MCP yet.`
        throw new ToolRefusal(words, { outcome: 'error', reason: 'engine' })
      }
      const [schema, table] = [textArg(args, 'schema'), textArg(args, 'table')]
      const whole = await whileAllowed(id, 'schema', readSchema(id), args)
      const narrowed = narrowSchema(whole, schema, table)
      audited.rows = narrowed.tables.length
      const text = compactSchema(narrowed, {
        withIndexes: table !== '',
        maxTables: schema || table ? 200 : 400,
        maxCols: table ? 200 : 40,
      })
      if (text === '') throw new ToolRefusal('No matching tables.', { outcome: 'error' })
      const notes = services.notes(id)
      return notes.state === 'on' ? `${text}\n\n${notes.text}` : text
    },

    async run_query({ args, audited, signal }: ToolCall): Promise<string> {
      const connection = pickConnection(args.connection, services.connections(), 'read')
      audited.connection = connection
      const { id, engine } = connection
      const sql = textArg(args, 'sql')
      audited.sql = sql
      const refusal = queryRefusal(sql, engine)
      if (refusal) throw refusal

      const maxRows = rowLimit(args.max_rows)
      const reading = services.runRead(id, sql, maxRows + 1, signal)
      const result = await whileAllowed(id, 'read', reading, args)
      const { columns, rowCount } = result
      const rows = result.rows.slice(0, maxRows)
      audited.rows = rows.length
      return serializeAiToolRows({
        columns: uniqueColumnKeys(columns), // a join may give two of one name
        rows: services.maskRows(id, columns, rows).map((row) => row.map(shortCell)),
        rowCount: Math.max(rowCount, result.rows.length),
        isCut: result.truncated,
        maxRows,
        maxBytes: MAX_RESULT_BYTES,
      })
    },

    get_memory({ args, audited }: ToolCall): string {
      const connection = pickConnection(args.connection, services.connections(), 'schema')
      audited.connection = connection
      const notes = services.notes(connection.id)
      switch (notes.state) {
        case 'on':
          return notes.text
        case 'empty':
          return 'No notes about this database yet.'
        case 'off':
          return `Notes are turned off for ${connection.name} in Ketrel.`
      }
    },
  }
}

function narrowSchema(whole: SchemaInfo, schema: string, table: string): SchemaInfo {
  const isWanted = (part: { readonly schema: string }, name: string) =>
    (schema === '' || part.schema === schema) && (table === '' || name === table)
  return {
    ...whole,
    tables: whole.tables.filter((part) => isWanted(part, part.name)),
    columns: whole.columns.filter((part) => isWanted(part, part.table)),
    foreignKeys: whole.foreignKeys.filter((part) => isWanted(part, part.table)),
    indexes: whole.indexes?.filter((part) => isWanted(part, part.table)),
  }
}

function queryRefusal(sql: string, engine: string): ToolRefusal | undefined {
  if (sql === '') return new ToolRefusal('sql is required.', { outcome: 'error' })
  if (!agentReadSandboxed(engine)) {
    const words = `Queries on ${engine} connections are not supported over MCP yet.`
    return new ToolRefusal(words, { outcome: 'error', reason: 'engine' })
  }
  if (!isSingleSqlStatement(sql, engine)) {
    const words = 'Send exactly one statement per call.'
    return new ToolRefusal(words, { outcome: 'denied', reason: 'not one statement' })
  }
  if (!isAgentReadSql(sql, engine)) {
    const words =
      'run_query is for read-only statements (SELECT, WITH, EXPLAIN, SHOW, VALUES, TABLE). Use ' +
      'propose_change to change data.'
    return new ToolRefusal(words, { outcome: 'denied', reason: 'not read-only' })
  }
  const reason = modelReadRefusal(sql, engine)
  return reason === undefined ? undefined : new ToolRefusal(reason, { outcome: 'denied' })
}

function rowLimit(wanted: unknown): number {
  const rows = Number.isFinite(wanted) ? Math.floor(wanted as number) : DEFAULT_ROWS
  return Math.min(Math.max(rows, 1), MAX_ROWS)
}

function shortCell(cell: unknown): unknown {
  const isLong = typeof cell === 'string' && cell.length > LONGEST_CELL
  return isLong ? `${cell.slice(0, LONGEST_CELL)}…` : cell
}
