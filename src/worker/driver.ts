// What the worker asks of every database engine. Each engine is a class of its own in a folder of its
// own and is entered in `engines.ts`; the requests reach it through these methods only.

import type { ConnectionConfig } from '../shared/connections/connection-config'
import type { EditBatchAnswer, EditConflict } from '../shared/edits/edit-batch'
import type { Pooling } from '../shared/connections/pooling'
import type { TxnState } from '../shared/history/txn-state'
import type { CsvExportOptions } from '../shared/exports/export-job'
import type { ReadOnlyReader, WorkerRequestOf } from '../shared/protocol/worker-request'
import type { ColumnMeta, QueryResult, Row } from '../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../shared/schema/schema-info'

/** The driver of one engine. The open connection keeps the same one; every isolated run makes another. */
export interface EngineDriver {
  /**
   * Closes what was open and resolves to the server's version. Load heavy packages here. The signal ends a
   * connect that waits for a server. `tried` has the same connection open, and may be taken over or left alone.
   */
  connect(
    config: ConnectionConfig,
    statementTimeoutMs?: number,
    signal?: AbortSignal,
    tried?: EngineDriver,
  ): Promise<string>
  /** Undefined unless a pooler stands before the server. */
  readonly pooling?: Pooling | undefined
  /** Whether the user's session is encrypted; undefined for engines that do as their settings say. */
  readonly usesTls?: boolean | undefined
  /** Whether a backslash escapes within '…'; undefined where the session does as the engine usually does. */
  readonly backslashEscapes?: boolean | undefined
  /** Closes every session. Never fails. */
  disconnect(): Promise<void>
  /** The cluster's health for a connection test, on engines that have one; null when it cannot be read. */
  clusterStatus?(): Promise<string | null>
}

export interface SqlEngineDriver extends EngineDriver {
  /**
   * Of the user; 'none' for engines without transactions. Undefined while a Safe Run holds their session, and of a
   * PostgreSQL session that is lost.
   */
  getTxnState(): TxnState | undefined
  /** Edits, imports and structure changes that were prepared under another generation are refused. */
  setConnectionGen(generation: number): void
  /**
   * Whether the connection broke while a transaction was open, so that its changes are gone. False when it
   * broke during a COMMIT: then nobody knows.
   */
  lostDuringTransaction(): boolean
  setStatementTimeout(timeoutMs: number): Promise<void>

  /** The user's statement, on the primary session and within the result caps. */
  query(sql: string, params?: unknown[], options?: QueryOptions): Promise<QueryResult>
  /** Look-ups of the application, beside the user's statements where the engine can. */
  sidebandQuery(sql: string, params?: unknown[], options?: SidebandOptions): Promise<QueryResult>
  /** Exactly one statement that cannot write. */
  aiQuery(sql: string, params?: unknown[], options?: AiReadOptions): Promise<QueryResult>
  explain(sql: string, analyze: boolean, params?: unknown[]): Promise<QueryResult>
  /**
   * Yields all rows of a query. The first batch comes even without rows, since it holds the columns. With
   * `csv`, an engine may write the file's lines itself, exactly as the export would.
   */
  streamQueryForExport(
    sql: string,
    params?: unknown[],
    csv?: CsvExportOptions,
    isOfTable?: boolean, // it is our own query for a table, and not the user's
  ): AsyncIterable<ExportBatch>

  /** False when nothing was running; throws a CancelFailedError when the engine did not confirm. */
  cancelQuery(): Promise<boolean>
  /** The same for the side session; false where there is none. */
  cancelAux(): Promise<boolean>

  beginTransaction(): Promise<TxnState>
  commitTransaction(): Promise<TxnState>
  rollbackTransaction(): Promise<TxnState>
  /** All of them or, with conflicts, none. */
  commitEditBatch(generation: number, updates: GridEdit[]): Promise<EditBatchOutcome>

  introspect(opts?: IntrospectOpts): Promise<SchemaInfo>
}

export interface QueryOptions {
  readonly maxRows?: number | undefined
  readonly maxBytes?: number | undefined
  /** Open a transaction first, where there is none and the statement allows one. */
  readonly autoBegin?: boolean | undefined
  /** A read of the application: its failure must not cost the user's open transaction. */
  readonly internal?: boolean | undefined
  /** A question of ours about the database. PostgreSQL then takes functions and operators of its own alone. */
  readonly isRead?: boolean | undefined
  /** PostgreSQL writes every name in the answer with its schema. */
  readonly fullNames?: boolean | undefined
  /** SQLite looks at no foreign keys, from here to the end of the transaction. */
  readonly foreignKeysOff?: boolean | undefined
  /**
   * A change of a structure, which the user's time limit does not end, on MySQL and SQLite. On MySQL, it doesn't
   * begin while somebody uses the table.
   */
  readonly isUnlimited?: boolean | undefined
  readonly isWhole?: boolean | undefined
  /** Called while rows arrive, on engines that can, each time with all rows so far. */
  readonly onRows?: ((rows: readonly Row[]) => void) | undefined
}

export interface AiReadOptions {
  readonly maxRows?: number | undefined
  readonly reader?: ReadOnlyReader | undefined
  /** Stops this read, and nothing else that runs or waits there. */
  readonly signal?: AbortSignal | undefined
}

export interface SidebandOptions {
  readonly timeoutMs?: number | undefined
  readonly lockTimeoutMs?: number | undefined
  readonly isChange?: boolean | undefined
  /** Reads tables of the user. Any other read is a question of ours about the database. */
  readonly readsTables?: boolean | undefined
  /** On PostgreSQL, looks up plain names as the user's session does. */
  readonly followsPath?: boolean | undefined
}

export interface ExportBatch {
  readonly columns: ColumnMeta[]
  readonly rows: Row[]
  readonly written?: WrittenRows | undefined // in place of `rows`
}

/** Rows that are already encoded for the file. */
export interface WrittenRows {
  readonly rowCount: number
  readonly pieces: readonly Buffer[]
}

/** One staged edit, with $1, $2, … for every engine. */
export type GridEdit = WorkerRequestOf<'commitEditBatch'>['updates'][number]

export interface EditBatchOutcome extends EditBatchAnswer {
  readonly state: TxnState
  readonly conflicts: EditConflict[]
}

/** A cancel was sent, and the engine did not confirm it. */
export class CancelFailedError extends Error {
  override readonly name = 'CancelFailedError'
  /** It takes a second session, and the server lets this login open none. */
  readonly lacksSession: boolean

  constructor(
    reason: string,
    { lacksSession = false, ...options }: ErrorOptions & { lacksSession?: boolean } = {},
  ) {
    super(`cancel failed: ${reason}`, options)
    this.lacksSession = lacksSession
  }
}
