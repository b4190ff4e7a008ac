// The one statement that waits for the user's confirmation, and what happens when it comes. Meanwhile nothing
// else that needs a confirmation runs: of two questions at once, one would be answered by mistake.

import { sameConnection } from '../../../shared/recovery/same-target'
import { hasLostTransaction, TRANSACTION_ENDED } from '../query/lost-transaction'
import { opensAnother } from '../query/opens-another'
import { evaluateGate } from '../safe-mode/evaluate-gate'
import { activeTab } from '../tabs/patch-tab'
import type { Session, SliceOf } from '../session/session'
import { inlineVariables } from '../variables/bind-variables'
import type { ProdGateSlice, ProdGate, ConfirmOutcome } from '../session/prod-gate'
import { armProdGate } from '../safe-mode/arm-prod-gate'
import { useUpdateToasts } from '../use-update-toasts'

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
      const { prodGate: gate, tabs, activeTabId } = get()
      if (!gate) return
      set({ prodGate: null })
      const refusal = refusalNow(gate, get())
      if (refusal !== undefined) {
        const title = 'Nothing was run'
        useUpdateToasts.getState().push({ tone: 'warn', title, detail: refusal, actions: [] })
        return answer(false)
      }
      if (gate.kind === 'external') return answer(true)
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

/** Why what was confirmed must not run any more. A lost session that was opened again is as good as before. */
function refusalNow({ askedIn }: ProdGate, session: Session): string | undefined {
  const { activeConfig } = session
  const isSame =
    activeConfig === askedIn.activeConfig || sameConnection(activeConfig, askedIn.activeConfig)
  if (!isSame || opensAnother(session)) {
    return 'The connection that you were asked about is no longer open.'
  }
  return hasLostTransaction(askedIn, session) ? TRANSACTION_ENDED : undefined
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

function declined(message: string): ConfirmOutcome {
  return { ok: false, reason: 'declined', message }
}
