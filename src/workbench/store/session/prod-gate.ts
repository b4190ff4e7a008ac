// The one statement that waits for the user to confirm it.

import type { TxnState } from '../../../shared/history/txn-state'
import type { Danger } from '../../../shared/sql/dangers-of-sql'
import type { ConnectionSlice } from './connection'

export interface ProdGateSlice {
  prodGate: ProdGate | null

  confirmProdGate(options?: { foreignKeysOff?: boolean }): void
  cancelProdGate(): void
  /** Asks the user if safe mode wants a confirmation. Resolves to true when the caller may run the text. */
  confirmUserSql(sql: string, options?: ConfirmOptions): Promise<boolean>
  confirmUserSqlDetailed(sql: string, options?: ConfirmOptions): Promise<ConfirmOutcome>
}

/** The one statement that waits for the user's confirmation. */
export interface ProdGate {
  readonly sql: string
  readonly tabId: string
  readonly kind?: 'commitEdits' | 'external' // absent for a run from the editor
  readonly reason: 'prod' | 'safe-mode'
  readonly summary?: string
  readonly base?: number // where the text begins in its tab
  readonly written?: string // the text there, when it has query variables
  readonly safe?: boolean // run it as a Safe Run
  readonly lostReferences?: readonly LostReferences[] // of SQLite
  readonly dangers: readonly Danger[] // of the text, as far as the user hasn't accepted them yet
  /** What was open when the question came up. */
  readonly askedIn: Pick<ConnectionSlice, 'activeConfig' | 'connectionGen'> & {
    readonly txnState: TxnState
  }
}

export interface ConfirmOptions {
  readonly force?: boolean // a write, whatever the text says
  readonly summary?: string
  readonly isAsked?: boolean // the user has just been asked about this very thing, by its name
  readonly isPartial?: boolean // more would run than the text shows, so the user is asked at every level
}

export type ConfirmOutcome =
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: 'refused' | 'declined'; readonly message: string }

/** Rows that refer to a table which the statement drops or empties. */
export interface LostReferences {
  readonly table: string
  readonly parent: string // the table that is dropped or emptied
  readonly isParentKept: boolean // only its rows go
  readonly rows: number
  readonly fate: 'deleted' | 'changed' | 'refused' // with them the whole drop
}
