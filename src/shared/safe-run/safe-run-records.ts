// Safe Run: a change that ran in a transaction and waits for the user to keep it or throw it away.
// These records carry the request, the report of what changed, and how the run ended.

import { z } from 'zod'
import { TxnState } from '../history/txn-state'
import { ColumnMeta, Row } from '../results/query-result'

export const SAFE_RUN_DEFAULT_TIMEOUT_SEC = 300
export const SAFE_RUN_ROW_CAP = 500 // rows kept on each side, for one statement
export const SAFE_RUN_MAX_STATEMENTS = 20
export const SAFE_RUN_TOTAL_ROW_CAP = 2_000 // rows kept on each side, for a whole script
export const SAFE_RUN_TOTAL_BYTES = 64 * 1_024 * 1_024 // of all rows that a script keeps
export const SAFE_RUN_STILL_OPEN = 'Safe Run still open: ' // begins each refusal that ends no run; the panel leaves it out
/** Refuses every other statement while a review is open. The page repeats table loads that were refused so. */
export const SAFE_RUN_BLOCKED_MESSAGE =
  'A Safe Run is waiting for your decision. Commit or roll it back before running anything else on ' +
  'this connection.'
export const SAFE_RUN_DEFAULT_ROW_THRESHOLD = 1_000 // above it, the review warns

export const SafeRunStartRequest = z.object({
  sql: z.string().min(1),
  connectionGen: z.int().min(0),
  timeoutSec: z.int().min(5).max(3_600).optional(), // then the worker rolls the run back
  explain: z.boolean().optional(), // ask for the planner's row estimate first
  secrets: z.record(z.string(), z.string().min(1)).optional(), // that no record may hold, by their variables
})
export type SafeRunStartRequest = z.infer<typeof SafeRunStartRequest>

export const SafeRunFinishRequest = z.object({
  runId: z.string().min(1),
  // commitPartial keeps what ran before the failing statement of a halted script
  action: z.enum(['commit', 'commitPartial', 'rollback']),
})
export type SafeRunFinishRequest = z.infer<typeof SafeRunFinishRequest>

export const SafeRunUndoRequest = z.object({ runId: z.string().min(1) })
export type SafeRunUndoRequest = z.infer<typeof SafeRunUndoRequest>

// How the rows before and after a change are paired; ctid is PostgreSQL's physical row id.
export const SafeRunKeyKind = z.enum(['pk', 'unique', 'ctid', 'none'])
export type SafeRunKeyKind = z.infer<typeof SafeRunKeyKind>

export const SafeRunBodyFields = z.object({
  kind: z.enum(['insert', 'update', 'delete', 'merge', 'cte']),
  statement: z.string(),
  affected: z.int().min(0),
  affectedExact: z.boolean(), // false: counting stopped early, so there are at least that many
  estimateRows: z.number().nullable(),
  mode: z.enum(['diff', 'after-only']),
  note: z.string().nullable(),
  keyKind: SafeRunKeyKind,
  keyColumns: z.array(z.string()),
  beforeColumns: z.array(ColumnMeta),
  before: z.array(Row).nullable(),
  beforeCtids: z.array(z.string()).nullable(), // one for each row of `before`
  beforeTotal: z.int().min(0), // rows that existed, kept or not
  afterColumns: z.array(ColumnMeta),
  after: z.array(Row),
  afterCtids: z.array(z.string()).nullable(),
  afterTotal: z.int().min(0),
  durationMs: z.number(),
})
export type SafeRunBodyFields = z.infer<typeof SafeRunBodyFields>

export const SafeRunStep = z.object({
  ...SafeRunBodyFields.shape,
  index: z.int().min(1), // stays the same when an earlier statement is undone
  status: z.enum(['done', 'failed', 'notRun']),
  error: z.string().nullable(),
  beforeTruncated: z.boolean(),
  afterTruncated: z.boolean(),
  notices: z.array(z.string()),
})
export type SafeRunStep = z.infer<typeof SafeRunStep>

export const SafeRunReport = z.object({
  ...SafeRunBodyFields.shape,
  runId: z.string(),
  nested: z.boolean(), // a savepoint inside the user's own transaction
  pid: z.int().optional(), // the server's process, for which others may wait
  expiresAt: z.number(),
  timeoutSec: z.int(),
  txnState: TxnState,
  steps: z.array(SafeRunStep).optional(), // only for a script of two or more statements
  failedAt: z.int().min(1).nullable().optional(),
})
export type SafeRunReport = z.infer<typeof SafeRunReport>

export const SafeRunOutcome = z.object({
  runId: z.string(),
  outcome: z.enum(['committed', 'rolledBack']),
  reason: z.enum(['user', 'timeout', 'disconnect']).optional(),
  txnState: TxnState,
})
export type SafeRunOutcome = z.infer<typeof SafeRunOutcome>

// Exactly one of the two is there: an outcome when the undone statement was the last one left.
export const SafeRunUndoResult = z.object({
  report: SafeRunReport.nullable(),
  outcome: SafeRunOutcome.nullable(),
})
export type SafeRunUndoResult = z.infer<typeof SafeRunUndoResult>
