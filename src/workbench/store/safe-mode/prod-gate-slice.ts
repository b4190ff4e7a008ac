// The one statement that waits for the user's confirmation, and what happens when it comes. Meanwhile nothing
// else that needs a confirmation runs: of two questions at once, one would be answered by mistake.

import type { Danger } from '../../../shared/sql/dangers-of-sql'
import { evaluateGate } from './evaluate-gate'
import type { LostReferences } from './lost-references'
import { openDangers } from './settled-dangers'
import { activeTab } from '../tabs/patch-tab'
import type { Session, SessionSet, SliceOf } from '../session'
import { inlineVariables } from '../variables/bind-variables'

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
  readonly connectionGen: number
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

export const createProdGateSlice: SliceOf<ProdGateSlice> = (set, get) => {
  let answerCaller: ((confirmed: boolean) => void) | undefined // answers the caller of `confirmUserSql`

  function answer(confirmed: boolean): void {
    const settle = answerCaller
    answerCaller = undefined
    settle?.(confirmed)
  }

  return {
    prodGate: null,

    confirmProdGate({ foreignKeysOff = false } = {}) {
      const { prodGate: gate, connectionGen, connectionState, tabs, activeTabId } = get()
      if (!gate) return
      set({ prodGate: null })
      const isSameSession = gate.connectionGen === connectionGen
      // What is sent while another connection opens would run there.
      if (gate.kind === 'external') return answer(isSameSession && connectionState !== 'connecting')
      if (!isSameSession) return
      const { tabId, base } = gate
      if (gate.kind === 'commitEdits') {
        // The commit shows its failure itself.
        get()
          .commitPendingEdits({ tabId, confirmed: true })
          .catch(() => {})
        return
      }
      if (!tabs.some(({ id }) => id === tabId)) return
      if (tabId !== activeTabId) get().setActiveTab(tabId)
      const run = {
        sql: textToRun(gate, get()),
        ...(base !== undefined && { base }),
        ...(foreignKeysOff && { foreignKeysOff }),
      }
      void (gate.safe ? get().runSafeRun({ ...run, gated: true }) : get().runQuery(run))
    },

    cancelProdGate() {
      set({ prodGate: null })
      answer(false)
    },

    async confirmUserSql(sql, options) {
      const outcome = await get().confirmUserSqlDetailed(sql, options)
      return outcome.ok
    },

    async confirmUserSqlDetailed(sql, options = {}): Promise<ConfirmOutcome> {
      const { force, summary, isAsked = false, isPartial = false } = options
      const decision = evaluateGate(get, sql, force)
      if (decision.kind === 'refuse') {
        return { ok: false, reason: 'refused', message: decision.message }
      }
      if (isAsked || (decision.kind === 'run' && !isPartial)) return { ok: true }
      if (get().prodGate) return declined('Another confirmation is already open — answer it first.')
      const confirmed = new Promise<boolean>((settle) => {
        answerCaller = settle
      })
      const tabId = activeTab(get())?.id ?? ''
      const reason = decision.kind === 'run' ? 'safe-mode' : decision.reason
      const gate = { sql, tabId, kind: 'external', reason, ...(summary && { summary }) } as const
      armProdGate(set, gate)
      return (await confirmed) ? { ok: true } : declined('Cancelled — nothing ran.')
    },
  }
}

/**
 * The text to run: with its variables, so that an error is marked in the editor. If their values have changed
 * since the question, runs the text that the user confirmed.
 */
function textToRun({ sql, written, tabId }: ProdGate, { tabs, activeConfig }: Session): string {
  if (written === undefined) return sql
  const values = tabs.find(({ id }) => id === tabId)?.queryVars ?? {}
  return inlineVariables(written, values, activeConfig?.engine) === sql ? written : sql
}

/** Asks the user. Nothing happens while another question is open. */
export function armProdGate(
  set: SessionSet,
  gate: Omit<ProdGate, 'connectionGen' | 'dangers'>,
): void {
  set(({ prodGate, connectionGen, activeConfig }) => {
    if (prodGate) return {}
    const dangers = openDangers(gate.sql, activeConfig?.engine)
    return { prodGate: { ...gate, dangers, connectionGen } }
  })
}

function declined(message: string): ConfirmOutcome {
  return { ok: false, reason: 'declined', message }
}
