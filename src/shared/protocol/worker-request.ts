// Every message that the application process may send to the database worker. The worker checks each
// one against this declaration before it does anything else.

import { z } from 'zod'
import { ConnectionConfig } from '../connections/connection-config'
import { EditStatement } from '../edits/edit-batch'
import { DdlApplyRequest } from '../jobs/ddl'
import { CsvExportOptions, ExportFormat, InsertRules } from '../exports/export-job'
import { ImportJobSpec } from '../imports/import-job'
import { RedisGetKeyOpts } from '../redis/records'
import { RedisWriteOp } from '../redis/write-op'
import { ColumnMeta, Row } from '../results/query-result'
import { SafeRunFinishRequest, SafeRunStartRequest } from '../safe-run/safe-run-records'
import { IntrospectOpts } from '../schema/schema-info'

/**
 * Who gets the rows of a read-only statement? A 'model' that reads by itself may call nothing that
 * acts elsewhere; a statement that the user 'approved' for it may. Absent: the user.
 */
export const ReadOnlyReader = z.enum(['model', 'approved'])
export type ReadOnlyReader = z.infer<typeof ReadOnlyReader>

const params = z.array(z.unknown()).optional()
const maxRows = z.int().min(1).max(200_000)
const timeoutMs = z.int().min(0).optional()
const db = z.int().min(0).optional() // of Redis
const reader = ReadOnlyReader.optional()
const subscription = { channel: z.string().min(1), pattern: z.boolean().default(false) }
const exportTarget = {
  jobId: z.string().optional(), // with one, progress is reported and the job can be cancelled
  format: ExportFormat,
  csv: CsvExportOptions.optional(),
  filePath: z.string().min(1),
  targetTable: z.string().optional(), // named in INSERT statements
  insertRules: InsertRules.optional(),
}

const lifecycle = [
  request('ping', { message: z.string() }),
  request('connect', {
    config: ConnectionConfig,
    statementTimeoutMs: z.int().min(0).optional(), // 0 for none
  }),
  request('connectCancel'), // gives up the connect that is under way
  request('testConnect', {
    config: ConnectionConfig,
    isKept: z.boolean().optional(), // for the connect that follows at once
  }), // leaves the open session alone
  request('disconnect'),
  request('setStatementTimeout', { timeoutMs: z.int().min(0) }), // 0 for none
] as const

const primarySession = [
  request('query', {
    sql: z.string(),
    params,
    maxRows: z.int().min(1).optional(),
    maxBytes: z.int().min(1).optional(),
    autoBegin: z.boolean().optional(), // open a transaction first, where the statement allows one
    internal: z.boolean().optional(), // our own read: its failure spares the user's transaction
    isRead: z.boolean().optional(), // our own question about the database, which only reads
    fullNames: z.boolean().optional(), // PostgreSQL writes every name in the answer with its schema
    foreignKeysOff: z.boolean().optional(), // SQLite: from here to the end of the transaction
    isUnlimited: z.boolean().optional(), // without the user's time limit, on MySQL and SQLite
    isWhole: z.boolean().optional(), // MySQL: one statement, whatever semicolons it holds
    rowsAhead: z.boolean().optional(), // send rows on while more are read, ahead of the result
  }),
  request('cancel'),
  request('explain', { sql: z.string().min(1), analyze: z.boolean(), params }),
  request('beginTxn'),
  request('commitTxn'),
  request('rollbackTxn'),
  request('commitEditBatch', {
    connectionGen: z.int().min(0), // refused unless the worker is still at this generation
    updates: z.array(EditStatement.extend({ params, label: z.string().optional() })).min(1),
  }),
  request('safeRunStart', SafeRunStartRequest.shape), // its id becomes the run's id
  request('safeRunFinish', SafeRunFinishRequest.shape),
  request('safeRunUndoLast', { runId: z.string().min(1) }),
] as const

// Reads of the application itself: an open transaction of the user never holds them back.
const sideReads = [
  request('introspect', { opts: IntrospectOpts.optional() }),
  request('sidebandQuery', {
    sql: z.string(),
    params,
    timeoutMs: z.int().min(1).optional(),
    lockTimeoutMs: z.int().min(1).optional(), // of PostgreSQL, beside `timeoutMs`
    isChange: z.boolean().optional(), // of PostgreSQL, by the user: it may take as long as it needs
    readsTables: z.boolean().optional(), // of the user, whose types may bring operators of their own
  }),
  request('aiQuery', {
    sql: z.string(),
    params,
    maxRows: maxRows.optional(),
    reader,
    runId: z.string().optional(), // by which a `cancelAux` stops this read, also one that still waits
  }),
  request('cancelAux', { runId: z.string().optional() }), // without an id: whatever runs beside the user's statements
  // On a throwaway read-only session of its own:
  request('compareQuery', {
    config: ConnectionConfig,
    sql: z.string(),
    maxRows,
    runId: z.string(),
    timeoutMs: z.int().min(1).max(600_000).optional(),
    reader,
  }),
  request('compareSchema', { config: ConnectionConfig, opts: IntrospectOpts.optional() }),
  request('compareCancel', { runId: z.string() }),
] as const

const notifications = [
  request('pgListen', { channel: z.string().min(1) }),
  request('pgUnlisten', { channel: z.string().min(1) }),
  request('pgNotify', { channel: z.string().min(1), payload: z.string().default('') }),
] as const

const redis = [
  request('redisScan', {
    cursor: z.string().default('0'),
    match: z.string().optional(),
    count: z.int().min(1).max(10_000).default(500), // a hint for each step of the scan
    db,
    minResults: z.int().min(1).max(10_000).optional(), // go on until so many keys matched …
    budgetMs: z.int().min(1).max(30_000).optional(), // … or this time is over
    type: z.string().optional(),
  }),
  request('redisGetKey', { key: z.string(), opts: RedisGetKeyOpts.optional() }),
  request('redisDeleteKey', { key: z.string(), db }),
  request('redisSetTtl', {
    key: z.string(),
    seconds: z.int(), // milliseconds for pexpire, a Unix time for expireat
    db,
    mode: z.enum(['expire', 'pexpire', 'expireat', 'persist']).optional(),
  }),
  request('redisCommand', {
    parts: z.array(z.string()).min(1),
    db,
    asText: z.boolean().optional(), // the reply as the command line prints it
  }),
  request('redisDeleteByPattern', {
    match: z.string().min(1),
    db,
    dryRun: z.boolean().default(true), // count and sample only
    limit: z.int().min(1).max(1_000_000).default(100_000),
    preview: z.int().min(1).optional(), // deletes the keys that this dry run has found, and no others
  }),
  request('redisCancel'),
  request('redisOverview'),
  request('redisAnalyze', {
    sampleCap: z.int().min(1).max(50_000).default(5_000),
    match: z.string().optional(),
    db,
  }),
  request('redisSlowlog', { limit: z.int().min(1).max(500).default(64) }),
  request('redisBulkDelete', { keys: z.array(z.string()).min(1).max(10_000), db }),
  request('redisWrite', { op: RedisWriteOp, db }),
  request('redisSubscribe', subscription),
  request('redisUnsubscribe', subscription),
] as const

const opensearch = [
  request('osOverview'),
  request('osMapping', { index: z.string() }),
  request('osSearch', {
    index: z.string(),
    body: z.string(), // JSON; empty to search everything
    size: z.int().min(1).max(10_000).default(100), // unless the body sets one
    timeoutMs,
    requestId: z.string().optional(), // with one, the request can be cancelled
  }),
  request('osSql', {
    query: z.string(),
    fetchSize: z.int().min(1).max(10_000).optional(),
    cursor: z.string().optional(),
    timeoutMs,
    requestId: z.string().optional(),
  }),
  request('osRequest', {
    method: z.enum(['GET', 'HEAD', 'POST', 'PUT', 'DELETE', 'PATCH']),
    path: z.string().min(1),
    body: z.string().optional(),
    asText: z.boolean().optional(), // an answer of many megabytes is read piece by piece
    timeoutMs,
    requestId: z.string().optional(),
  }),
  request('osCancel', { requestId: z.string() }),
  request('osAliases'),
  request('osIlm'),
  request('osCreateIndex', {
    name: z.string().min(1),
    body: z.string().optional(), // JSON
  }),
  request('osDeleteIndex', { name: z.string().min(1) }),
  request('osFieldStats', {
    index: z.string(),
    fields: z.array(z.string()).min(1).max(64),
    queryString: z.string().optional(),
    query: z.string().optional(), // JSON; comes before queryString
    requestId: z.string().optional(),
    timeoutMs,
  }),
] as const

const filesAndStructure = [
  request('exportRows', { ...exportTarget, columns: z.array(ColumnMeta), rows: z.array(Row) }),
  request('exportQuery', {
    ...exportTarget,
    sql: z.string().min(1),
    params, // uncapped
    isOfTable: z.boolean().optional(), // our own query for a table
  }),
  request('exportCancel', { jobId: z.string() }),
  request('sqliteBackup', { filePath: z.string().min(1) }),
  request('applyDdl', { request: DdlApplyRequest }),
  request('importRun', { job: ImportJobSpec }),
  request('importCancel', { jobId: z.string() }),
] as const

export const WorkerRequest = z.discriminatedUnion('kind', [
  ...lifecycle,
  ...primarySession,
  ...sideReads,
  ...notifications,
  ...redis,
  ...opensearch,
  ...filesAndStructure,
])
export type WorkerRequest = z.infer<typeof WorkerRequest>
export type WorkerRequestKind = WorkerRequest['kind']
export type WorkerRequestOf<Kind extends WorkerRequestKind> = Extract<WorkerRequest, { kind: Kind }>

/** A request as its sender writes it: what has a default may be left out. */
export type WorkerRequestInput = z.input<typeof WorkerRequest>
type WithoutId<Request> = Request extends unknown ? Omit<Request, 'id'> : never
/** The same without the id, which is added on the way to the worker. */
export type SentRequest = WithoutId<WorkerRequestInput>

function request<Kind extends string, Fields extends z.core.$ZodLooseShape = object>(
  kind: Kind,
  fields?: Fields,
) {
  return z.object({ kind: z.literal(kind), id: z.string(), ...(fields as Fields) })
}
