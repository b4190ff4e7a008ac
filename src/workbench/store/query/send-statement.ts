// Sends one statement of a SQL tab to the primary session, and keeps note of the transaction there.

import type { QueryResult } from '../../../shared/results/query-result'
import { unsupportedStatementReason } from '../../../shared/sql/unsupported-statement-reason'
import { readAsSession } from '../../../shared/sql/sql-reading'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { isAiApplied } from './ai-applied'
import { ipc } from '../../base/ipc'
import { listVariables } from '../variables/find-variables'
import { runWithVariables } from '../variables/run-with-variables'
import { secretsAmong, type VariableValues } from '../variables/variable-value'
import { sendForTab } from './primary-requests'
import type { SessionGet, SessionSet } from '../session'
import { useWorkbench } from '../use-workbench'

export async function sendStatement(
  set: SessionSet,
  get: SessionGet,
  tabId: string,
  statement: string,
  values: VariableValues,
  foreignKeysOff = false,
): Promise<QueryResult> {
  const refusal = unsupportedStatementReason(statement)
  if (refusal) throw new Error(refusal)
  const { activeConfig, txnState, settings } = get()
  const context = {
    engine: activeConfig?.engine,
    failureIsCostly: txnState !== 'none' || settings.transactionMode,
  }
  const result = await runWithVariables(statement, values, context, send)
  if (activeConfig && get().activeConfig === activeConfig) {
    if (result.txnState) set({ txnState: result.txnState })
    const { usedDatabase = null } = result
    if (usedDatabase !== get().usedDatabase) set({ usedDatabase })
    readAsSession(activeConfig.engine, result.backslashEscapes)
  }
  return result

  function send(sql: string, params?: (string | null)[]): Promise<QueryResult> {
    return sendForTab(get, tabId, () => ipc.query.run(sql, params, runOptions()))
  }

  function runOptions() {
    const { rowLimit } = useWorkbench.getState()
    const isByAi = isAiApplied(tabId, statement)
    const secrets = secretsAmong(listVariables(statement, activeConfig?.engine), values)
    // A routine that was cut at another delimiter can't be cut again without it.
    const isWhole = splitSqlStatements(statement, activeConfig?.engine).length > 1
    if (rowLimit === null && !isByAi && !foreignKeysOff && !secrets && !isWhole) return undefined
    return {
      ...(foreignKeysOff && { foreignKeysOff }),
      ...(secrets && { secrets }),
      ...(isWhole && { isWhole }),
      ...(rowLimit !== null && { maxRows: rowLimit }),
      ...(isByAi && { auditSource: 'ai' as const }),
    }
  }
}
