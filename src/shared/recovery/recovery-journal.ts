// What the page writes down while the user works, so that a crash loses neither tabs nor staged edits,
// and what the next start tells of it.

import { z } from 'zod'

export const RECOVERY_JOURNAL_VERSION = 1
export const MAX_JOURNAL_TABS = 500
export const MAX_JOURNAL_EDITS = 100_000
export const MAX_VALUE_CHARS = 4 * 1_024 * 1_024

const Name = z.string().max(1_024)
const TypeName = z.string().max(256)
const Value = z.string().max(MAX_VALUE_CHARS).nullable()

export const RecoveredEdit = z.object({
  tabIndex: z.int().min(0), // in strip.tabs; the largest safe integer when the tab is not there
  kind: z.enum(['update', 'delete', 'insert']),
  schema: Name,
  table: Name,
  pkValues: z.record(z.string(), Value),
  column: Name,
  oldValue: Value,
  oldType: TypeName.optional(),
  oldNoEquality: z.boolean().optional(),
  originalRow: z
    .array(
      z.object({
        column: Name,
        value: Value,
        type: TypeName.optional(),
        noEquality: z.boolean().optional(),
      }),
    )
    .max(4_096)
    .optional(),
  newValue: Value,
  values: z.record(z.string(), Value).optional(),
  // For a new row that copies another: the copied values, and the type in which SQLite stored each.
  copied: z
    .record(
      z.string(),
      z.object({
        text: Value,
        storage: z.enum(['null', 'integer', 'real', 'text', 'blob']).optional(),
      }),
    )
    .optional(),
  maybeCommitted: z.boolean().optional(), // a commit was on its way when the snapshot was taken
})
export type RecoveredEdit = z.infer<typeof RecoveredEdit>

// The database that the edits were meant for; an edit is never offered for another one.
export const SnapshotTarget = z.object({
  engine: z.string().max(32),
  host: z.string().max(512),
  port: z.int(),
  database: Name,
  user: z.string().max(256),
  // The SSH server before it; null without one, absent in journals of earlier versions.
  tunnel: z
    .object({ host: z.string().max(512), port: z.int(), user: z.string().max(256) })
    .nullable()
    .optional(),
})
export type SnapshotTarget = z.infer<typeof SnapshotTarget>

export const RecoveryJournal = z.object({
  v: z.literal(RECOVERY_JOURNAL_VERSION),
  savedAt: z.number(),
  connectionId: z.string().min(1).max(512),
  connectionName: z.string().max(512).optional(),
  txnActive: z.boolean(), // the server has rolled that transaction back
  target: SnapshotTarget.optional(),
  // What was too large to keep.
  omitted: z
    .object({ tabs: z.array(z.string().max(200)).max(50), edits: z.int().min(0) })
    .optional(),
  offered: z.boolean().optional(), // set by the application once a launch has announced the journal
  strip: z.object({
    v: z.literal(1),
    activeIndex: z.int().min(0),
    tabs: z.array(z.record(z.string(), z.unknown())).max(MAX_JOURNAL_TABS),
  }),
  edits: z.array(RecoveredEdit).max(MAX_JOURNAL_EDITS),
})
export type RecoveryJournal = z.infer<typeof RecoveryJournal>

/** As a record, or as its JSON text. */
export type SentJournal = RecoveryJournal | string

export interface LaunchRecoveryInfo {
  readonly unclean: boolean
  readonly cause: 'exit' | 'renderer' | null
  readonly journals: RecoveryJournal[] // newest first
  readonly announce: string[] // ids of the connections to offer now
  readonly hasLog: boolean
}

/** Whether a journal holds anything to offer. An empty editor is not worth a question. */
export function journalHasContent({ edits, strip }: RecoveryJournal): boolean {
  const isWork = ({ kind, sql }: Record<string, unknown>) =>
    kind === 'table' || (typeof sql === 'string' && sql.trim() !== '')
  return edits.length > 0 || strip.tabs.some(isWork)
}
