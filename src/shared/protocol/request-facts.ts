// What is true of each kind of worker request wherever it is handled: when it may start, whether a read-only
// connection refuses it, and what happens when no answer comes. The compiler asks for a line for every kind.

import type { WorkerRequestKind } from './worker-request'

/** `retry-unsent`: sent again only if nothing of it had reached the server. */
export type RecoveryPolicy = 'retry' | 'retry-unsent' | 'reconnect-only' | 'none'

/** The requests of a lane run one after the other. */
export type Lane = 'lifecycle' | 'primary' | 'aux'

export interface RequestFacts {
  /**
   * 'beside': starts beside the others, once the connection is open that it was meant for.
   * 'atOnce': acts on what already runs, or uses a session of its own.
   */
  readonly starts: Lane | 'beside' | 'atOnce'
  /** What a read-only connection refuses, as the user reads it; 'maybe' where the content decides. */
  readonly writes: false | 'maybe' | { readonly by: string }
  /** What to do when the connection breaks under it, unless its content shows that it only reads. */
  readonly afterLoss: RecoveryPolicy
  /** How long it may stay unanswered: two minutes unless given, null for ever. */
  readonly deadlineMs?: number | null
  /**
   * While a connect or disconnect is under way, it is 'sent' all the same, or 'waits' for whatever is open then.
   * Any other request waits as well, and is refused when another database is open then.
   */
  readonly whileConnecting?: 'sent' | 'waits'
  /** The worker is not replaced when this one hangs on its lane. */
  readonly sparesWorker?: true
}

const READ = { starts: 'beside', writes: false, afterLoss: 'retry' } as const
const ONCE = { starts: 'beside', writes: false, afterLoss: 'reconnect-only' } as const
const APART = { starts: 'atOnce', writes: false, afterLoss: 'none' } as const
// The user lets these run as long as they like. A COMMIT waits for deferred constraints and for a standby.
const PRIMARY = { ...ONCE, starts: 'primary', deadlineMs: null } as const
const SAFE_RUN = { ...PRIMARY, sparesWorker: true } as const // which holds the changes under review

export const requestFacts: { readonly [Kind in WorkerRequestKind]: RequestFacts } = {
  ping: { ...APART, deadlineMs: 5_000, whileConnecting: 'sent' },
  connect: { ...APART, starts: 'lifecycle', deadlineMs: 60_000, whileConnecting: 'sent' },
  connectCancel: { ...APART, whileConnecting: 'sent' },
  testConnect: { ...APART, whileConnecting: 'sent' },
  disconnect: { ...APART, starts: 'lifecycle', deadlineMs: 15_000, whileConnecting: 'sent' },
  setStatementTimeout: {
    ...APART,
    starts: 'lifecycle',
    deadlineMs: 15_000,
    whileConnecting: 'waits',
    sparesWorker: true, // it may wait for the user's statement
  },

  query: { ...PRIMARY, writes: 'maybe', afterLoss: 'retry-unsent' },
  cancel: { ...ONCE, starts: 'atOnce', deadlineMs: 15_000 },
  explain: { ...PRIMARY, afterLoss: 'retry-unsent' },
  beginTxn: PRIMARY,
  commitTxn: PRIMARY,
  rollbackTxn: PRIMARY,
  commitEditBatch: {
    ...PRIMARY,
    writes: { by: 'committing grid edits' },
    afterLoss: 'retry-unsent',
  },
  safeRunStart: {
    ...SAFE_RUN,
    writes: { by: 'Safe Run of a write' },
    afterLoss: 'retry-unsent',
  },
  safeRunFinish: SAFE_RUN,
  safeRunUndoLast: SAFE_RUN,

  introspect: { ...READ, deadlineMs: 180_000 },
  sidebandQuery: { starts: 'aux', writes: 'maybe', afterLoss: 'retry-unsent', deadlineMs: null },
  aiQuery: { ...READ, starts: 'aux', writes: 'maybe' },
  cancelAux: ONCE,
  compareQuery: { ...APART, deadlineMs: 90_000, whileConnecting: 'waits' },
  compareSchema: { ...APART, whileConnecting: 'waits' },
  compareCancel: { ...APART, whileConnecting: 'waits' },

  pgListen: READ,
  pgUnlisten: READ,
  pgNotify: { ...ONCE, writes: { by: 'sending a notification' } }, // listeners would hear it twice

  redisScan: READ,
  redisGetKey: READ,
  redisDeleteKey: { ...ONCE, writes: { by: 'deleting keys' } },
  redisSetTtl: { ...ONCE, writes: { by: 'changing a TTL' } },
  redisCommand: { ...ONCE, writes: 'maybe' },
  redisDeleteByPattern: { ...ONCE, writes: 'maybe', deadlineMs: null },
  redisCancel: ONCE,
  redisOverview: READ,
  redisAnalyze: { ...READ, deadlineMs: null },
  redisSlowlog: READ,
  redisBulkDelete: { ...ONCE, writes: { by: 'deleting keys' }, deadlineMs: null },
  redisWrite: { ...ONCE, writes: { by: 'writing keys' } },
  redisSubscribe: ONCE,
  redisUnsubscribe: ONCE,

  osOverview: READ,
  osMapping: READ,
  osSearch: READ,
  osSql: { ...ONCE, writes: 'maybe' },
  osRequest: { ...ONCE, writes: 'maybe' },
  osCancel: ONCE,
  osAliases: READ,
  osIlm: READ,
  osCreateIndex: { ...ONCE, writes: { by: 'creating an index' } },
  osDeleteIndex: { ...ONCE, writes: { by: 'deleting an index' } },
  osFieldStats: READ,

  exportRows: { ...ONCE, deadlineMs: null, whileConnecting: 'waits' },
  exportQuery: { ...PRIMARY, writes: 'maybe', afterLoss: 'retry-unsent' },
  exportCancel: { ...ONCE, afterLoss: 'none' },
  sqliteBackup: { ...ONCE, deadlineMs: null },
  applyDdl: { ...PRIMARY, writes: { by: 'changing the table structure' } },
  importRun: { ...PRIMARY, writes: { by: 'importing data' } },
  importCancel: { ...ONCE, afterLoss: 'none' },
}
