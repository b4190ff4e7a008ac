// Asks for the values of variables before something goes to the server.

import { rememberVariableValues } from '../../../shared/settings/variable-values'
import type { SessionGet, SessionSet } from '../session/session'
import type { VariablesAskedFor, WorkbenchTab } from '../session/workbench-tab'
import { patchTabById } from '../tabs/patch-tab'
import { variableProblem } from '../variables/bind-variables'
import { listVariables } from '../variables/find-variables'
import { pruneVariableValues } from '../variables/variable-value'

/**
 * Whether the user has given a value to each variable of the text. If not, the tab asks for them, and then
 * goes on with what they were asked for, and with nothing else.
 */
export function hasValues(
  set: SessionSet,
  get: SessionGet,
  tab: WorkbenchTab,
  sql: string,
  varsAskedFor: VariablesAskedFor,
): boolean {
  const { queryVars = {} } = tab
  const engine = get().activeConfig?.engine
  const names = listVariables(sql, engine)
  if (names.length > 0) {
    const problem = variableProblem(sql, queryVars, engine)
    if (problem || !tab.varsReviewed) {
      patchTabById(set, tab.id, { varsBarOpen: true, varsAttention: problem, varsAskedFor })
      return false
    }
    const used = pruneVariableValues(queryVars, names)
    void get().changeSettings(({ variableHistory: before }) => {
      const variableHistory = rememberVariableValues(before, used)
      return variableHistory === before ? {} : { variableHistory }
    })
  }
  // The next value is tried in the same way, until something else is asked for.
  const isSame = varsAskedFor.as !== undefined && varsAskedFor.as === tab.varsAskedFor?.as
  if (tab.varsAskedFor && !isSame) patchTabById(set, tab.id, { varsAskedFor: undefined })
  return true
}
