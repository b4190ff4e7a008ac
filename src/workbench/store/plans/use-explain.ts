// The statement whose plan is being looked at, and what is known of it. Only the newest request may change
// what is shown: a slow estimate must not replace the timings that came after it.

import { create } from 'zustand'
import { errorText } from '../../../shared/errors/error-text'
import { noticesOf } from '../../../shared/errors/failure-notices'
import type { PgNotice } from '../../../shared/results/query-result'
import { statementWrites } from '../safe-mode/safe-mode-decision'
import type { Session } from '../session/session'
import { useSession } from '../use-session'
import { inlineVariables } from '../variables/bind-variables'
import type { ShownPlan } from './read-plan'
import { requestPlan, type ExplainTarget } from './request-plan'

/**
 * The plan and an error can stand together: when an analysis fails, the estimate that came before
 * it stays.
 */
export interface Explain {
  readonly target: ExplainTarget | null // while the dialog is open
  readonly plan: ShownPlan | null
  readonly error: string | null
  readonly notices: readonly PgNotice[] // which the server sent before it failed
  readonly running: 'estimate' | 'analysis' | null

  open(target: ExplainTarget): Promise<void>
  analyze(): Promise<void>
  close(): void
}

const NOTHING = { target: null, plan: null, error: null, notices: [], running: null }

export const useExplain = create<Explain>()((set, get) => {
  // Belongs to the request whose outcome may be shown. It is replaced at every open, analyze and
  // close.
  let newest = new AbortController()

  // Aborting does two things: requestPlan gives up the request at the server, and run drops
  // whatever still comes of it.
  function supersede(): AbortSignal {
    newest.abort()
    newest = new AbortController()
    return newest.signal
  }

  // Never rejects for a failed request, but puts the error into the state. The signal is checked
  // after the wait on both paths, because a superseded request may also end by throwing, and its
  // abort is no error to show. It leaves `running` alone then, as that belongs to its successor.
  async function run(target: ExplainTarget, analyze: boolean, signal: AbortSignal): Promise<void> {
    set({ running: analyze ? 'analysis' : 'estimate' })
    try {
      const plan = await requestPlan({ ...target, analyze, signal })
      if (!signal.aborted) set({ plan, running: null })
    } catch (error) {
      if (signal.aborted) return
      set({ error: errorText(error), notices: noticesOf(error), running: null })
    }
  }

  return {
    ...NOTHING,

    async open(target) {
      const signal = supersede()
      set({ ...NOTHING, target })
      await run(target, false, signal)
    },

    async analyze() {
      const { target } = get()
      if (!target) return
      // Comes before the question, so that an estimate answered while the user decides changes
      // nothing.
      const signal = supersede()
      set({ error: null, notices: [], running: null })
      const session = useSession.getState()
      const writes = explainedWrites(target, session)
      if (writes && session.activeConfig?.readOnly) return set({ error: READ_ONLY })
      const outcome = await session.confirmUserSqlDetailed(effectiveSql(target, session), {
        force: writes,
        summary: 'EXPLAIN ANALYZE (rolled back)',
      })
      // The dialog may have been closed, or opened for another statement, while the question
      // stood.
      if (signal.aborted) return
      if (!outcome.ok) {
        // Only a refusal has a message to show; a user who cancels gets none.
        if (outcome.reason === 'refused') set({ error: outcome.message })
        return
      }
      await run(target, true, signal)
    },

    close() {
      supersede()
      set(NOTHING)
    },
  }
})

const READ_ONLY = 'This connection is read-only, so ANALYZE is off for data-changing statements.'

type Connected = Pick<Session, 'activeConfig'>

export function explainedWrites(target: ExplainTarget, session: Connected): boolean {
  return statementWrites(effectiveSql(target, session), session.activeConfig?.engine)
}

/**
 * Serves the checks and the question only. The request itself takes the statement and its values
 * apart.
 */
function effectiveSql({ sql, values }: ExplainTarget, { activeConfig }: Connected): string {
  return inlineVariables(sql, values, activeConfig?.engine)
}
