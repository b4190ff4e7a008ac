// Asks the server for the plan of a statement, on the session that runs the user's own.

import { secretHider } from '../../../shared/redaction/secret-hider'
import { ipc } from '../../base/ipc'
import { executingTabId, sendForTab } from '../query/primary-requests'
import { useSession } from '../use-session'
import { runWithVariables } from '../variables/run-with-variables'
import { secretsAmong, type VariableValues } from '../variables/variable-value'
import { readPlan, type ShownPlan } from './read-plan'

export interface ExplainTarget {
  readonly sql: string // as written, with its query variables
  readonly values: VariableValues
}

export interface PlanRequest extends ExplainTarget {
  readonly analyze: boolean // runs the statement, and undoes what it changed
  readonly signal: AbortSignal
}

const RETRY_MS = 250
const MOST_CANCELS = 5 // while the statement is still on its way to the server

export async function requestPlan({
  sql,
  values,
  analyze,
  signal,
}: PlanRequest): Promise<ShownPlan> {
  const id = `plan-${crypto.randomUUID()}`
  let isAnswered = false
  if (analyze) signal.addEventListener('abort', () => void cancelWhenItRuns(id, () => isAnswered))
  const context = {
    engine: useSession.getState().activeConfig?.engine,
    failureIsCostly: false, // in an open transaction the worker sets a savepoint first
  }
  try {
    const result = await runWithVariables(sql, values, context, (sql, params) => {
      signal.throwIfAborted()
      const request = { sql, analyze, ...(params && { params }) }
      return sendForTab(useSession.getState, id, () => ipc.query.explain(request))
    })
    const secrets = secretsAmong(Object.keys(values), values)
    return readPlan(result, analyze, secretHider(secrets, context.engine))
  } finally {
    isAnswered = true
  }
}

/** A cancel stops whatever runs on the session, which may still be the statement of a tab. */
async function cancelWhenItRuns(id: string, isAnswered: () => boolean): Promise<void> {
  for (let cancels = 0; !isAnswered() && cancels < MOST_CANCELS;) {
    if (executingTabId(useSession.getState) === id) {
      cancels++
      const outcome = await ipc.query.cancel().catch(() => 'failed')
      if (outcome !== 'nothing-running') return
    }
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
  }
}
