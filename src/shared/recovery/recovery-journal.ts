// What the page writes down while the user works, so that a crash loses neither tabs nor staged edits,
// and what the next start tells of it.

export const RECOVERY_JOURNAL_VERSION = 1

export interface RecoveryJournal {
  readonly v: typeof RECOVERY_JOURNAL_VERSION
  readonly savedAt: number
  readonly connectionId: string
  readonly connectionName?: string
  readonly txnActive: boolean // the server has rolled that transaction back
  readonly target?: SnapshotTarget
  readonly omitted?: { readonly tabs: string[]; readonly edits: number } // too large to keep
  readonly offered?: boolean // set by the application once a launch has announced the journal
  readonly strip: {
    readonly v: 1
    readonly activeIndex: number
    readonly tabs: Record<string, unknown>[]
  }
  readonly edits: RecoveredEdit[]
}

// The database that the edits were meant for; an edit is never offered for another one.
export interface SnapshotTarget {
  readonly engine: string
  readonly host: string
  readonly port: number
  readonly database: string
  readonly user: string
}

export interface RecoveredEdit {
  readonly tabIndex: number // in strip.tabs; the largest safe integer when the tab is not there
  readonly kind: 'update' | 'delete' | 'insert'
  readonly schema: string
  readonly table: string
  readonly pkValues: Record<string, string | null>
  readonly column: string
  readonly oldValue: string | null
  readonly oldType?: string
  readonly oldNoEquality?: boolean
  readonly originalRow?: {
    readonly column: string
    readonly value: string | null
    readonly type?: string
    readonly noEquality?: boolean
  }[]
  readonly newValue: string | null
  readonly values?: Record<string, string | null>
  readonly maybeCommitted?: boolean // a commit was on its way when the snapshot was taken
}

export interface LaunchRecoveryInfo {
  readonly unclean: boolean
  readonly cause: 'exit' | 'renderer' | null
  readonly journals: RecoveryJournal[] // newest first
  readonly announce: string[] // ids of the connections to offer now
  readonly hasLog: boolean
}
