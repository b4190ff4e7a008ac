// Everything that the page may ask of the application process. Each method stands here once: the page's
// object, the channels, what travels on them, and the handlers that must exist all follow from it.

import type { z } from 'zod'
import type { AdminJobStart } from '../admin/admin-jobs'
import type { BackupRequest, PickPathRequest, RestoreRequest, ToolInfo } from '../admin/admin-jobs'
import type { AiActionResult } from '../ai/agent-actions'
import type { AiChatRequest, AiListModelsRequest } from '../ai/chat'
import type { AgentCliStatus, AiCliChoosePathRequest, AiCliStatusRequest } from '../ai/cli-agents'
import type {
  MemoryAddRequest,
  MemoryDeleteRequest,
  MemoryNote,
  MemoryUpdateRequest,
} from '../ai/memory-notes'
import type { AiModelsResultSchema } from '../ai/model-list'
import { schemaForAi } from '../ai/schema-for-ai'
import type {
  AuditEntry,
  AuditExportRequest,
  AuditExportResult,
  AuditListOpts,
  AuditVerification,
} from '../audit/audit-log'
import type { AppMetaInfo, AppUnsavedState } from '../connections/app-state'
import type { ConnectTestResult } from '../connections/connect-test'
import type { ConnectionConfig, ConnectResult } from '../connections/connection-config'
import type { ConnectionSshConfig } from '../connections/connection-ssh-config'
import type { DataFilePickResult } from '../data-files/data-file-pick-result'
import type { CommitEditBatchRequest, EditBatchAnswer } from '../edits/edit-batch'
import type { HistoryEntry, HistoryListOpts } from '../history/query-history'
import type { TxnState } from '../history/txn-state'
import type { CompareRunRequest } from '../jobs/compare'
import type { DdlApplyRequest, DdlApplyResult } from '../jobs/ddl'
import type { ExportSaveRequest, ExportSaveResult } from '../exports/export-job'
import type {
  ImportJobSpec,
  ImportPickResult,
  ImportPreviewRequest,
  ImportPreviewResult,
  ImportResult,
} from '../imports/import-job'
import type { McpSetup, McpStatus } from '../mcp/mcp-status'
import { openHits } from '../opensearch/open-hits'
import { openRawResponse } from '../opensearch/open-raw-response'
import type {
  OsAlias,
  OsFieldStats,
  OsIlmPolicy,
  OsMappingNode,
  OsOverview,
  OsSqlResult,
} from '../opensearch/records'
import type { WorkerRequestInput, WorkerRequestKind } from '../protocol/worker-request'
import type { LaunchRecoveryInfo, SentJournal } from '../recovery/recovery-journal'
import type { TabCopy } from '../recovery/tab-copy'
import type {
  RedisAnalyzeResult,
  RedisBulkDeleteResult,
  RedisGetKeyOpts,
  RedisKeyValue,
  RedisOverview,
  RedisPatternDeleteResult,
  RedisScanResult,
  RedisSlowlogEntry,
} from '../redis/records'
import type { RedisWriteConflict, RedisWriteOp } from '../redis/write-op'
import type { ExplainRequest } from '../results/explain-request'
import { openReply } from '../redis/open-reply'
import { openRows } from '../results/open-rows'
import type {
  SafeRunFinishRequest,
  SafeRunOutcome,
  SafeRunReport,
  SafeRunStartRequest,
  SafeRunUndoRequest,
  SafeRunUndoResult,
} from '../safe-run/safe-run-records'
import type { IntrospectOpts, SchemaInfo } from '../schema/schema-info'
import type { SchemaSnapshotMeta, SchemaSnapshotSaveRequest } from '../schema/schema-snapshot'
import type { SettingsPatch } from '../settings/settings-patch'
import type { SettingsShape } from '../settings/settings-shape'
import type { OptionsSchema, SupportPreview, SupportSaveResult } from '../support/support-bundle'
import type { UpdateLaunchInfo, UpdateStatus } from '../updates/update-status'
import type { LaunchAction, LauncherStatus } from '../workspace/launch-action'
import type {
  NotebookSchema,
  QueryWriteSchema,
  RecentWorkspace,
  SnippetSchema,
  WorkspaceProfileConfig,
  WorkspaceQuery,
  WorkspaceSnapshot,
  WorkspaceWriteResult,
} from '../workspace/workspace-files'
import { answer, message, request } from './bridge-method'
import { IpcChannel, McpChannel, SupportChannel, WorkspaceChannel } from './channels'
import type { PingRequest, PingResponse } from './ping'

/** A record as its sender may write it: what has a default may be left out until it is validated. */
type Draft<Schema extends z.ZodType> = z.input<Schema>

/** The fields that a request to the worker has beside its kind and id. */
type FieldsOf<Kind extends WorkerRequestKind> = Omit<
  Extract<WorkerRequestInput, { kind: Kind }>,
  'kind' | 'id'
>

/** A saved connection as the page may see it. */
export type SavedConnection = Omit<ConnectionConfig, 'password'>

/**
 * A note that is refused arrives as an ordinary answer and not as a rejected promise, so callers
 * of `memory.add` and `memory.update` must look at `ok` before they touch `note`. On failure
 * `error` holds the text to show, and no note comes with it.
 */
type MemoryAnswer = { ok: true; note: MemoryNote } | { ok: false; error: string }
/**
 * The database that a Redis method works on, for those that let the caller choose one. Their pack
 * functions spread it beside the other fields, and spreading undefined adds nothing:
 * `deleteKey('a')` sends `{ key: 'a' }`, and `deleteKey('a', { db: 2 })` sends `{ key: 'a', db: 2
 * }`. `redis.getKey` differs, since it keeps its options nested under `opts`.
 */
type InRedisDb = { db?: number }

/**
 * Leave this object without a type annotation: the literal channels and the argument tuples are
 * inferred from it, and an annotation would widen them. `answer<T>` only states a type and checks
 * nothing at run time, whereas `openRows`, `openHits` and their like convert what arrived. The
 * order of values in a packed array is part of the contract with the handler. Optional arguments
 * may arrive as undefined: `conn.disconnect()` sends `[undefined]`, but `query.cancelAux()` sends
 * `[]`. `recovery.save` is the one method that is a message, so its caller gets no answer to wait
 * for.
 */
export const bridgeMethods = {
  app: {
    meta: request(IpcChannel.AppMeta, answer<AppMetaInfo>),
    setUnsavedState: request(
      IpcChannel.AppSetUnsavedState,
      answer<void>,
      (state: AppUnsavedState) => [state],
    ),
  },

  conn: {
    // keepsRole: the page still shows the session that was lost, and the role that was chosen in it.
    connect: request(
      IpcChannel.ConnectionConnect,
      answer<ConnectResult>,
      (config: Draft<typeof ConnectionConfig>, ...keepsRole: [boolean?]) => [config, ...keepsRole],
    ),
    // keepsLost: the user only stops a connect. The next one still continues the session that was lost before.
    disconnect: request(IpcChannel.ConnectionDisconnect, answer<void>, (keepsLost?: boolean) => [
      keepsLost,
    ]),
    wake: request(IpcChannel.ConnectionWake, answer<void>),
    // ssh: null means no tunnel, absent the saved tunnel of this connection. connects: it is opened right after
    test: request(
      IpcChannel.ConnectionTest,
      answer<ConnectTestResult>,
      (
        config: Draft<typeof ConnectionConfig>,
        ssh?: Draft<typeof ConnectionSshConfig> | null,
        connects?: boolean,
      ) => [config, ssh, connects],
    ),
    introspect: request(
      IpcChannel.ConnectionIntrospect,
      answer<SchemaInfo>,
      (opts?: IntrospectOpts) => [opts],
    ),
    pickFile: request(IpcChannel.ConnectionPickFile, answer<string | null>, (title?: string) => [
      title,
    ]),
    pickSqliteFile: request(
      IpcChannel.ConnectionPickSqlite,
      answer<string | null>,
      (mode?: 'create' | 'open') => [mode],
    ),
    sqliteBackupCopy: request(
      IpcChannel.SqliteBackupCopy,
      answer<{ filePath: string; bytes: number } | null>,
    ),
    pickDataFiles: request(
      IpcChannel.DataFilePick,
      answer<DataFilePickResult | null>,
      (target?: 'database' | 'files') => [target],
    ),
    respondHostKey: request(
      IpcChannel.SshHostKeyRespond,
      answer<void>,
      (requestId: string, accept: boolean) => [{ requestId, accept }],
    ),
  },

  vault: {
    list: request(IpcChannel.VaultList, answer<SavedConnection[]>),
    delete: request(IpcChannel.VaultDelete, answer<void>, (id: string) => [id]),
    connectById: request(
      IpcChannel.VaultConnectById,
      answer<{ info: ConnectResult; config: SavedConnection }>,
      (id: string, keepsRole?: boolean) => [id, keepsRole],
    ),
    // with an empty password, and flags in place of its other secrets
    getConfig: request(IpcChannel.VaultGetConfig, answer<ConnectionConfig | null>, (id: string) => [
      id,
    ]),
    save: request(
      IpcChannel.VaultSave,
      answer<SavedConnection>,
      (config: Draft<typeof ConnectionConfig>) => [config],
    ),
    duplicate: request(IpcChannel.VaultDuplicate, answer<SavedConnection>, (id: string) => [id]),
  },

  query: {
    run: request(
      IpcChannel.QueryRun,
      openRows,
      (
        sql: string,
        params?: unknown[],
        opts?: {
          /**
           * Sent as a plain boolean whenever the object form is used: true stays true, and an
           * absent value becomes false. A call with the SQL alone sends no such field, so the
           * receiver has to treat its absence like false.
           */
          internal?: boolean
          /**
           * Set it only for a statement that may run twice without harm. Another session also has
           * none of the first one's temporary tables, session settings or uncommitted changes, so
           * a question that depends on those could get a different answer when it is repeated.
           * False is not sent and means the same as leaving it out.
           */
          isRead?: boolean // a question about the database, never about rows: it may be repeated on another session
          /**
           * Without it PostgreSQL leaves out the schema of whatever its search path finds, for
           * instance when it prints a regclass or the definition of a view: `orders` instead of
           * `public.orders`. Such text means another table, or none, once it is read under a
           * different search path, which matters when a definition is compared or run again.
           */
          fullNames?: boolean // PostgreSQL writes every name in the answer with its schema
          foreignKeysOff?: boolean // SQLite: from here to the end of the transaction
          /**
           * The values travel in a field of their own beside the SQL, which lets the receiver tell
           * them from text that may be written down. Putting a value into `sql` or `params`
           * instead would lose that distinction. An empty object is truthy and is therefore still
           * sent; only a missing one is left out.
           */
          secrets?: Readonly<Record<string, string>> // values of variables that no record may hold, by name
          /**
           * `run` has no option for a time in milliseconds, unlike `sideband`, so this flag is all
           * that a caller can say here about how long a statement may take. Building an index or
           * rewriting a large table can take far longer than a query that someone waits for, and
           * stopping it halfway would waste the work.
           */
          isUnlimited?: boolean // a change of a structure, which takes as long as it needs
          /**
           * The body of a procedure or trigger between BEGIN and END has semicolons of its own.
           * Splitting at them would send the server a CREATE that breaks off after its first inner
           * statement, followed by loose pieces. It is the same problem for which the mysql client
           * has its DELIMITER command.
           */
          isWhole?: boolean // MySQL: one statement, whatever semicolons it holds
          /**
           * Passed on exactly as given, without a default and without a test for truth. A 0
           * therefore arrives as 0 and does not turn into "no limit" on the way, while an absent
           * value arrives as undefined and leaves the choice to the receiver.
           */
          maxRows?: number
          /**
           * Narrower than `AuditSource`: the page can name just these three for a statement that
           * it runs this way, so it cannot label one as a grid commit or an import, for example.
           * When it names none, undefined is sent, and no default is filled in at this point.
           */
          auditSource?: 'editor' | 'ai' | 'health'
        },
      ) => {
        // The message has two shapes, and the receiver must accept both: `run('SELECT 1')` sends
        // the bare string, while anything more sends one object. An empty list of parameters or an
        // empty `opts` is truthy, so `run('SELECT 1', [])` already takes the object form.
        if (!params && !opts) return [sql]
        // Parameters may come without options, hence the `?.`. The comparison turns undefined into
        // false, so the object form has a definite boolean in this field.
        const internal = opts?.internal === true
        // The fallback to an empty object is needed for a call with parameters alone, because
        // destructuring undefined throws. Options are picked out by name, not spread: a new one
        // that is added to the type above but not here and in `chosen` would be dropped silently,
        // and the compiler would not complain.
        const { isRead, fullNames, isUnlimited, foreignKeysOff, isWhole, secrets } = opts ?? {}
        // Kept apart from the flags because these two go into the message whatever they hold.
        // Under the test for truth that the flags go through below, a `maxRows` of 0 would vanish.
        const { maxRows, auditSource } = opts ?? {}
        // Spreading false or undefined adds no key, so just the flags that are set end up in the
        // message. From `{ isRead: true, isWhole: false }` comes `{ isRead: true }`. The receiver
        // cannot tell a flag that was switched off from one that was not mentioned, so none of
        // them may be given a meaning of its own for false.
        const chosen = {
          ...(isRead && { isRead }),
          ...(fullNames && { fullNames }),
          ...(isUnlimited && { isUnlimited }),
          ...(foreignKeysOff && { foreignKeysOff }),
          ...(isWhole && { isWhole }),
          ...(secrets && { secrets }),
        }
        // The array is the message and the object its single value. `run('SELECT 1', undefined, {
        // isRead: true, maxRows: 0 })` sends the SQL, undefined `params`, `internal` false,
        // `maxRows` 0, undefined `auditSource`, and `isRead` true. `chosen` shares no key with the
        // fields before it, so nothing is overwritten whichever comes first.
        return [{ sql, params, internal, maxRows, auditSource, ...chosen }]
      },
    ),
    commitEditBatch: request(
      IpcChannel.QueryCommitEditBatch,
      answer<EditBatchAnswer & { state: TxnState }>,
      (req: CommitEditBatchRequest) => [req],
    ),
    cancel: request(
      IpcChannel.QueryCancel,
      answer<'sent' | 'nothing-running' | 'unsupported' | 'failed' | 'no-session'>,
    ),
    // Stops the read with this id; without an id, whatever runs beside the user's statements.
    cancelAux: request(IpcChannel.QueryCancelAux, answer<void>, (runId?: string) =>
      runId === undefined ? [] : [runId],
    ),
    explain: request(IpcChannel.QueryExplain, openRows, (req: ExplainRequest) => [req]),
    safeRun: request(IpcChannel.QuerySafeRun, answer<SafeRunReport>, (req: SafeRunStartRequest) => [
      req,
    ]),
    safeRunFinish: request(
      IpcChannel.QuerySafeRunFinish,
      answer<SafeRunOutcome>,
      (req: SafeRunFinishRequest) => [req],
    ),
    safeRunUndo: request(
      IpcChannel.QuerySafeRunUndo,
      answer<SafeRunUndoResult>,
      (req: SafeRunUndoRequest) => [req],
    ),
    sideband: request(
      IpcChannel.QuerySideband,
      openRows,
      // `isChange`: the user administers the server. It is audited, and may take as long as it needs.
      // `readsTables`: of the user. All other reads ask the database about itself, and in those PostgreSQL takes
      // functions and operators of its own alone.
      // `lockTimeoutMs`: all side reads wait in one queue, and a locked table would hold up the others.
      (
        sql: string,
        params?: unknown[],
        opts?: {
          /**
           * The options of a side read are spread into the message as they are, unlike those of
           * `run`, so a new one needs no change in the function below. An absent limit adds no
           * key, and a 0 is sent as 0. Without parameters and options the message is again the
           * bare SQL string.
           */
          timeoutMs?: number
          /**
           * Limits the wait for a lock and not the work that follows. In PostgreSQL the time spent
           * waiting also counts towards the limit of the whole statement, so this one makes a
           * difference only while it is the shorter of the two: with 5000 here and a `timeoutMs`
           * of 3000, the statement would be stopped after three seconds either way.
           */
          lockTimeoutMs?: number
          /**
           * Goes through the spread unaltered, so a false arrives as false and is not left out as
           * the flags of `run` are. `sideband(sql, undefined, { isChange: true })` sends one
           * object with the SQL, undefined `params` and this flag. Leaving it out for a statement
           * that does change something would pass that statement off as a mere read.
           */
          isChange?: boolean
          /**
           * Needed because a user's columns can have types from an extension, whose operators live
           * outside PostgreSQL's own schema. With citext, for example, a comparison that does not
           * find the extension's operator falls back to that of text and suddenly minds upper and
           * lower case. A question about the catalogs needs none of this, so leave the flag out
           * there: a function of the same name in a user's schema then cannot take the place of
           * the built-in one.
           */
          readsTables?: boolean
        },
      ) => (params || opts ? [{ sql, params, ...opts }] : [sql]),
    ),
  },

  admin: {
    tools: request(IpcChannel.AdminTools, answer<ToolInfo[]>, (binDir?: string) => [binDir]),
    backup: request(
      IpcChannel.AdminBackup,
      answer<AdminJobStart>,
      (req: Draft<typeof BackupRequest>) => [req],
    ),
    restore: request(
      IpcChannel.AdminRestore,
      answer<AdminJobStart>,
      (req: Draft<typeof RestoreRequest>) => [req],
    ),
    // Without an id, cancels a restore whose script is still being read.
    cancel: request(IpcChannel.AdminCancel, answer<void>, (jobId?: string) => [jobId]),
    pickPath: request(IpcChannel.AdminPickPath, answer<string | null>, (req: PickPathRequest) => [
      req,
    ]),
  },

  export: {
    save: request(IpcChannel.ExportSave, answer<ExportSaveResult>, (req: ExportSaveRequest) => [
      req,
    ]),
    cancel: request(IpcChannel.ExportCancel, answer<void>, (jobId: string) => [jobId]),
  },

  structure: {
    apply: request(
      IpcChannel.StructureApply,
      answer<DdlApplyResult>,
      (req: Draft<typeof DdlApplyRequest>) => [req],
    ),
  },

  dataImport: {
    pickFile: request(IpcChannel.ImportPickFile, answer<ImportPickResult | null>),
    preview: request(
      IpcChannel.ImportPreview,
      answer<ImportPreviewResult>,
      (req: ImportPreviewRequest) => [req],
    ),
    run: request(IpcChannel.ImportRun, answer<ImportResult>, (job: Draft<typeof ImportJobSpec>) => [
      job,
    ]),
    cancel: request(IpcChannel.ImportCancel, answer<void>, (jobId: string) => [jobId]),
  },

  redis: {
    overview: request(IpcChannel.RedisOverview, answer<RedisOverview>),
    scan: request(
      IpcChannel.RedisScan,
      answer<RedisScanResult>,
      (opts: FieldsOf<'redisScan'> = {}) => [opts],
    ),
    getKey: request(
      IpcChannel.RedisGetKey,
      answer<RedisKeyValue>,
      (key: string, opts?: RedisGetKeyOpts) => [{ key, opts }],
    ),
    deleteKey: request(IpcChannel.RedisDeleteKey, answer<void>, (key: string, opts?: InRedisDb) => [
      { key, ...opts },
    ]),
    setTtl: request(
      IpcChannel.RedisSetTtl,
      answer<void>,
      (
        key: string,
        seconds: number,
        opts?: InRedisDb & { mode?: 'expire' | 'pexpire' | 'expireat' | 'persist' },
      ) => [{ key, seconds, ...opts }],
    ),
    command: request(
      IpcChannel.RedisCommand,
      openReply,
      (parts: string[], opts?: InRedisDb & { asText?: boolean }) => [{ parts, ...opts }],
    ),
    analyze: request(
      IpcChannel.RedisAnalyze,
      answer<RedisAnalyzeResult>,
      (opts: FieldsOf<'redisAnalyze'> = {}) => [opts],
    ),
    slowlog: request(IpcChannel.RedisSlowlog, answer<RedisSlowlogEntry[]>, (limit: number = 64) => [
      limit,
    ]),
    bulkDelete: request(
      IpcChannel.RedisBulkDelete,
      answer<RedisBulkDeleteResult>,
      (keys: string[], opts?: InRedisDb) => [{ keys, ...opts }],
    ),
    write: request(
      IpcChannel.RedisWrite,
      answer<RedisWriteConflict | undefined>, // only when the change says what the value `was`
      (op: RedisWriteOp, opts?: InRedisDb) => [{ op, ...opts }],
    ),
    deleteByPattern: request(
      IpcChannel.RedisDeleteByPattern,
      answer<RedisPatternDeleteResult>,
      (opts: FieldsOf<'redisDeleteByPattern'>) => [opts],
    ),
    cancel: request(IpcChannel.RedisCancel, answer<void>),
    subscribe: request(
      IpcChannel.RedisSubscribe,
      answer<void>,
      (channel: string, pattern?: boolean) => [{ channel, pattern: pattern === true }],
    ),
    unsubscribe: request(
      IpcChannel.RedisUnsubscribe,
      answer<void>,
      (channel: string, pattern?: boolean) => [{ channel, pattern: pattern === true }],
    ),
  },

  os: {
    overview: request(IpcChannel.OsOverview, answer<OsOverview>),
    mapping: request(IpcChannel.OsMapping, answer<OsMappingNode>, (index: string) => [index]),
    search: request(IpcChannel.OsSearch, openHits, (opts: FieldsOf<'osSearch'>) => [opts]),
    sql: request(
      IpcChannel.OsSql,
      answer<OsSqlResult>,
      (query: string, opts?: Omit<FieldsOf<'osSql'>, 'query'>) =>
        opts ? [{ query, ...opts }] : [query],
    ),
    request: request(IpcChannel.OsRequest, openRawResponse, (opts: FieldsOf<'osRequest'>) => [
      opts,
    ]),
    cancel: request(IpcChannel.OsCancel, answer<void>, (requestId: string) => [requestId]),
    aliases: request(IpcChannel.OsAliases, answer<OsAlias[]>),
    ilm: request(IpcChannel.OsIlm, answer<OsIlmPolicy[]>),
    createIndex: request(
      IpcChannel.OsCreateIndex,
      answer<{ acknowledged: boolean; index: string }>,
      (name: string, body?: string) => [{ name, body }],
    ),
    deleteIndex: request(
      IpcChannel.OsDeleteIndex,
      answer<{ acknowledged: boolean }>,
      (name: string) => [name],
    ),
    fieldStats: request(
      IpcChannel.OsFieldStats,
      answer<OsFieldStats[]>,
      (opts: FieldsOf<'osFieldStats'>) => [opts],
    ),
  },

  ai: {
    chat: request(
      IpcChannel.AiChat,
      answer<{ accepted: boolean }>,
      (req: Draft<typeof AiChatRequest>) => [
        { ...req, schema: req.schema && schemaForAi(req.schema) },
      ],
    ),
    cancel: request(IpcChannel.AiCancel, answer<void>, (requestId: string) => [requestId]),
    listModels: request(
      IpcChannel.AiListModels,
      answer<AiModelsResultSchema>,
      (opts: AiListModelsRequest = {}) => [opts],
    ),
    cliStatus: request(
      IpcChannel.AiCliStatus,
      answer<AgentCliStatus>,
      (req: AiCliStatusRequest) => [req],
    ),
    cliChoosePath: request(
      IpcChannel.AiCliChoosePath,
      answer<{ path: string; error?: string }>,
      (req: AiCliChoosePathRequest) => [req],
    ),
    actionResult: request(IpcChannel.AiActionResult, answer<void>, (res: AiActionResult) => [res]),
    actionApproved: request(
      IpcChannel.AiActionApproved,
      answer<void>,
      (requestId: string, callId: string, approved: boolean) => [requestId, callId, approved],
    ),
    runReadOnly: request(IpcChannel.AiRunReadOnly, openRows, (sql: string, runId: string) => [
      ...[sql, runId], // a `cancelAux` with the id stops it
    ]),
  },

  compare: {
    run: request(IpcChannel.CompareRun, openRows, (req: CompareRunRequest) => [req]),
    cancel: request(IpcChannel.CompareCancel, answer<void>, (runId: string) => [runId]),
  },

  memory: {
    list: request(IpcChannel.MemoryList, answer<MemoryNote[]>, (connectionId: string) => [
      connectionId,
    ]),
    add: request(
      IpcChannel.MemoryAdd,
      answer<MemoryAnswer>,
      (req: Draft<typeof MemoryAddRequest>) => [req],
    ),
    update: request(IpcChannel.MemoryUpdate, answer<MemoryAnswer>, (req: MemoryUpdateRequest) => [
      req,
    ]),
    delete: request(IpcChannel.MemoryDelete, answer<void>, (req: MemoryDeleteRequest) => [req]),
  },

  sql: {
    format: request(IpcChannel.FormatSql, answer<string>, (sql: string) => [sql]),
  },

  audit: {
    list: request(
      IpcChannel.AuditList,
      answer<AuditEntry[]>,
      (opts: Draft<typeof AuditListOpts> = {}) => [opts],
    ),
    verify: request(IpcChannel.AuditVerify, answer<AuditVerification>),
    export: request(
      IpcChannel.AuditExport,
      answer<AuditExportResult>,
      (req: Draft<typeof AuditExportRequest>) => [req],
    ),
  },

  pgListen: {
    start: request(IpcChannel.PgListen, answer<void>, (channel: string) => [{ channel }]),
    stop: request(IpcChannel.PgUnlisten, answer<void>, (channel: string) => [{ channel }]),
    notify: request(IpcChannel.PgNotify, answer<void>, (channel: string, payload: string) => [
      { channel, payload },
    ]),
  },

  history: {
    list: request(IpcChannel.HistoryList, answer<HistoryEntry[]>, (opts: HistoryListOpts = {}) => [
      opts,
    ]),
    latest: request(
      IpcChannel.HistoryLatest,
      answer<HistoryEntry | null>,
      (opts: { connectionId?: string } = {}) => [opts],
    ),
    text: request(IpcChannel.HistoryText, answer<string | null>, (id: number) => [id]),
    clear: request(IpcChannel.HistoryClear, answer<void>),
    delete: request(IpcChannel.HistoryDelete, answer<void>, (id: number) => [id]),
  },

  schemaSnapshots: {
    list: request(IpcChannel.SchemaSnapshotList, answer<SchemaSnapshotMeta[]>),
    get: request(IpcChannel.SchemaSnapshotGet, answer<SchemaInfo | null>, (id: string) => [id]),
    save: request(
      IpcChannel.SchemaSnapshotSave,
      answer<SchemaSnapshotMeta>,
      (req: Draft<typeof SchemaSnapshotSaveRequest>) => [req],
    ),
    delete: request(IpcChannel.SchemaSnapshotDelete, answer<void>, (id: string) => [id]),
  },

  settings: {
    get: request(IpcChannel.SettingsGet, answer<SettingsShape>), // flags in place of secrets
    set: request(IpcChannel.SettingsSet, answer<SettingsShape>, (patch: SettingsPatch) => [patch]),
    clearApiKey: request(IpcChannel.SettingsClearApiKey, answer<SettingsShape>),
  },

  txn: {
    begin: request(IpcChannel.TxnBegin, answer<TxnState>),
    commit: request(IpcChannel.TxnCommit, answer<TxnState>),
    rollback: request(IpcChannel.TxnRollback, answer<TxnState>),
  },

  ping: {
    main: request(IpcChannel.PingMain, answer<PingResponse>, (req: PingRequest) => [req]),
    worker: request(IpcChannel.PingWorker, answer<PingResponse>, (req: PingRequest) => [req]),
  },

  window: {
    minimize: request(IpcChannel.WindowMinimize, answer<void>),
    maximizeToggle: request(IpcChannel.WindowMaximizeToggle, answer<void>),
    close: request(IpcChannel.WindowClose, answer<void>),
    isMaximized: request(IpcChannel.WindowIsMaximized, answer<boolean>),
    paste: request(IpcChannel.WindowPaste, answer<void>), // the page may not read the clipboard
  },

  update: {
    check: request(IpcChannel.UpdateCheck, answer<UpdateStatus>),
    install: request(IpcChannel.UpdateInstall, answer<void>),
    status: request(IpcChannel.UpdateStatus, answer<UpdateStatus>),
    prepared: request(
      IpcChannel.UpdatePrepared,
      answer<void>,
      (info: { connectionId: string | null }) => [info],
    ),
    launchInfo: request(IpcChannel.UpdateLaunchInfo, answer<UpdateLaunchInfo>),
  },

  recovery: {
    save: message(IpcChannel.RecoverySave, (journal: SentJournal | null, durable?: boolean) => [
      journal,
      durable === true,
    ]),
    flush: request(IpcChannel.RecoveryFlush, answer<boolean>, (journal: SentJournal | null) => [
      journal,
    ]),
    launchInfo: request(IpcChannel.RecoveryLaunchInfo, answer<LaunchRecoveryInfo>),
    resolve: request(
      IpcChannel.RecoveryResolve,
      answer<void>,
      (connectionId?: string, keepAsRestored?: boolean) => [connectionId, keepAsRestored === true],
    ),
    showLog: request(IpcChannel.RecoveryShowLog, answer<void>),
    /** Whether the copy is on disk. */
    keepTabs: request(IpcChannel.RecoveryKeepTabs, answer<boolean>, (copy: TabCopy) => [copy]),
    keptTabs: request(IpcChannel.RecoveryKeptTabs, answer<readonly TabCopy[]>),
  },

  workspace: {
    openDialog: request(WorkspaceChannel.OpenDialog, answer<WorkspaceSnapshot | null>),
    openRecent: request(WorkspaceChannel.OpenRecent, answer<WorkspaceSnapshot>, (path: string) => [
      path,
    ]),
    close: request(WorkspaceChannel.Close, answer<void>),
    current: request(WorkspaceChannel.Current, answer<WorkspaceSnapshot | null>),
    recents: request(WorkspaceChannel.Recents, answer<RecentWorkspace[]>),
    forgetRecent: request(
      WorkspaceChannel.ForgetRecent,
      answer<RecentWorkspace[]>,
      (path: string) => [path],
    ),
    writeQuery: request(
      WorkspaceChannel.WriteQuery,
      answer<WorkspaceWriteResult>,
      (req: Draft<typeof QueryWriteSchema>) => [req],
    ),
    readQuery: request(
      WorkspaceChannel.ReadQuery,
      answer<WorkspaceQuery | null>,
      (path: string) => [path],
    ),
    deleteQuery: request(WorkspaceChannel.DeleteQuery, answer<void>, (path: string) => [path]),
    writeSnippets: request(
      WorkspaceChannel.WriteSnippets,
      answer<WorkspaceWriteResult>,
      (snippets: SnippetSchema[], baseRev: string | null, overwrite: boolean) => [
        snippets,
        baseRev,
        overwrite,
      ],
    ),
    writeNotebook: request(
      WorkspaceChannel.WriteNotebook,
      answer<WorkspaceWriteResult>,
      (nb: NotebookSchema, file: string | null, baseRev: string | null, overwrite: boolean) => [
        nb,
        file,
        baseRev,
        overwrite,
      ],
    ),
    readNotebook: request(
      WorkspaceChannel.ReadNotebook,
      answer<NotebookSchema | null>,
      (file: string) => [file],
    ),
    profileConfig: request(
      WorkspaceChannel.ProfileConfig,
      answer<WorkspaceProfileConfig>,
      (id: string) => [id],
    ),
    setPassword: request(
      WorkspaceChannel.SetPassword,
      answer<void>,
      (id: string, password: string) => [id, password],
    ),
  },

  deepLink: {
    takePending: request(WorkspaceChannel.LaunchTake, answer<LaunchAction[]>),
  },

  cli: {
    status: request(WorkspaceChannel.CliStatus, answer<LauncherStatus>),
    install: request(WorkspaceChannel.CliInstall, answer<LauncherStatus>),
  },

  mcp: {
    status: request(McpChannel.Status, answer<McpStatus>),
    token: request(McpChannel.Token, answer<string>),
    regenerateToken: request(McpChannel.RegenerateToken, answer<string>),
    setup: request(McpChannel.Setup, answer<McpSetup>),
  },

  support: {
    preview: request(SupportChannel.Preview, answer<SupportPreview>, (options: OptionsSchema) => [
      options,
    ]),
    save: request(
      SupportChannel.Save,
      answer<SupportSaveResult>,
      (token: string, options: OptionsSchema) => [token, options],
    ),
  },
}
