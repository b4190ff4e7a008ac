// Reads the rows of one side. On the open connection all side reads share one lane, and a cancel stops whatever runs
// there. So each read waits here until the one before it has ended, and is cancelled only if it was sent.

import type { CompareRunRequest } from '../../../shared/jobs/compare'
import type { QueryResult } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'
import { useSession } from '../use-session'
import { secretsAmong } from '../variables/variable-value'
import { MAX_COMPARE_ROWS } from './compare-records'

interface SideRun {
  readonly rows: Promise<QueryResult>
  /** Stops the run. An answer that still arrives has to be ignored. */
  abort(): void
}

/** The statement comes from a tab, with the values of its variables, and no record may hold the secret ones. */
function secretsIn(sql: string): Pick<CompareRunRequest, 'secrets'> {
  const found = useSession.getState().tabs.flatMap(({ queryVars = {} }) => {
    const secrets = Object.entries(secretsAmong(Object.keys(queryVars), queryVars) ?? {})
    return secrets.filter(([, value]) => sql.includes(value))
  })
  return found.length > 0 ? { secrets: Object.fromEntries(found) } : {}
}

let lastOnOpenConnection: Promise<unknown> = Promise.resolve()

export function runSide(connectionId: string | null, sql: string, runId: string): SideRun {
  const openId = useSession.getState().activeConfig?.id
  const isOpen = connectionId === null || connectionId === openId
  let state: 'waiting' | 'sent' | 'over' = 'waiting'

  async function read(): Promise<QueryResult> {
    if (state === 'over') throw new Error('Stopped before the statement ran.')
    state = 'sent'
    try {
      const request = { connectionId, sql, maxRows: MAX_COMPARE_ROWS, runId }
      return await ipc.compare.run({ ...request, ...secretsIn(sql) })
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
