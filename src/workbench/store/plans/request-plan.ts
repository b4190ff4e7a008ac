// Asks the server for the plan of a statement, on the session that runs the user's own.

import { secretHider } from '../../../shared/redaction/secret-hider'
import { ipc } from '../../base/ipc'
import { giveUpRequest } from '../query/cancel-in-turn'
import { sendForTab } from '../query/primary-requests'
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

export async function requestPlan({
  sql,
  values,
  analyze,
  signal,
}: PlanRequest): Promise<ShownPlan> {
  const id = `plan-${crypto.randomUUID()}`
  // An estimate may wait too, for a lock on its table.
  signal.addEventListener('abort', () => giveUpRequest(useSession.getState, id))
  const context = {
    engine: useSession.getState().activeConfig?.engine,
    failureIsCostly: false, // in an open transaction the worker sets a savepoint first
  }
  const result = await runWithVariables(sql, values, context, (sql, params) => {
    signal.throwIfAborted()
    const request = { sql, analyze, ...(params && { params }) }
    return sendForTab(useSession.getState, id, () => ipc.query.explain(request))
  })
  const secrets = secretsAmong(Object.keys(values), values)
  return readPlan(result, analyze, secretHider(secrets, context.engine))
}
