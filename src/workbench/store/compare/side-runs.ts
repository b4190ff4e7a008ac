// Reads the rows of one side. On the open connection all side reads share one lane, and a cancel stops whatever runs
// there. So each read waits here until the one before it has ended, and is cancelled only if it was sent.

import type { CompareRunRequest } from '../../../shared/jobs/compare'
import type { QueryResult } from '../../../shared/results/query-result'
import { isSecretVariable, type SavedVariableValue } from '../../../shared/settings/variable-values'
import { ipc } from '../../base/ipc'
import { useSession } from '../use-session'
import { inlineVariables } from '../variables/bind-variables'
import { listVariables } from '../variables/find-variables'
import { secretsAmong } from '../variables/variable-value'
import { MAX_COMPARE_ROWS } from './compare-records'
import type { CompareSide } from './compare-session'

interface SideRun {
  readonly rows: Promise<QueryResult>
  /** Stops the run. An answer that still arrives has to be ignored. */
  abort(): void
}

type SideQuery = Pick<CompareSide, 'sql' | 'secretValues'>

/**
 * Writes the secrets into the statement, and names them for the records that may not hold them. A saved comparison
 * has none, and takes them from the open tabs.
 */
function withSecrets(
  connectionId: string | null,
  { sql, secretValues }: SideQuery,
): Pick<CompareRunRequest, 'sql' | 'secrets'> {
  const { activeConfig, savedConnections, tabs } = useSession.getState()
  const connection = savedConnections.find(({ id }) => id === connectionId) ?? activeConfig
  const names = listVariables(sql, connection?.engine).filter(isSecretVariable)
  if (names.length === 0) return { sql }
  const valueOf = (name: string) => {
    const typed = tabs.flatMap(({ queryVars }) => queryVars?.[name] ?? [])
    const isClear = typed.every(({ value }) => value === typed[0]?.value)
    return secretValues?.[name] ?? (isClear ? typed[0] : undefined)
  }
  const values: Record<string, SavedVariableValue> = {}
  for (const name of names) {
    const value = valueOf(name)
    if (!value) {
      throw new Error(`Fill in :${name} in one query tab, then run this again. It is not saved.`)
    }
    values[name] = value
  }
  const secrets = secretsAmong(names, values)
  const filled = inlineVariables(sql, values, connection?.engine)
  return { sql: filled, ...(secrets && { secrets }) }
}

let lastOnOpenConnection: Promise<unknown> = Promise.resolve()

export function runSide(connectionId: string | null, query: SideQuery, runId: string): SideRun {
  const openId = useSession.getState().activeConfig?.id
  const isOpen = connectionId === null || connectionId === openId
  let state: 'waiting' | 'sent' | 'over' = 'waiting'

  async function read(): Promise<QueryResult> {
    if (state === 'over') throw new Error('Stopped before the statement ran.')
    const statement = withSecrets(connectionId, query)
    state = 'sent'
    try {
      const request = { connectionId, ...statement, maxRows: MAX_COMPARE_ROWS, runId }
      return await ipc.compare.run(request)
    } finally {
      state = 'over'
    }
  }

  const rows = isOpen ? lastOnOpenConnection.then(read) : read()
  if (isOpen) lastOnOpenConnection = rows.catch(() => {})
  return {
    rows,
    abort() {
      const wasSent = state === 'sent'
      state = 'over'
      if (!wasSent) return
      // After a change of connection there is nothing to stop: the reads ended with their session, and a
      // cancel would stop those of the next one.
      if (isOpen && useSession.getState().activeConfig?.id !== openId) return
      const cancelled = isOpen ? ipc.query.cancelAux(runId) : ipc.compare.cancel(runId)
      cancelled.catch(() => {}) // the query then runs to its end, and its answer is ignored
    },
  }
}
