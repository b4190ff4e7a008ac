// Reads the rows of one side. On the open connection all side reads share one lane, and a cancel stops whatever
// runs there: so one waits here until the one before it has ended, and only what was sent is cancelled.

import type { QueryResult } from '../../../shared/results/query-result'
import { ipc } from '../../base/ipc'
import { useSession } from '../use-session'
import { MAX_COMPARE_ROWS } from './compare-records'

interface SideRun {
  readonly rows: Promise<QueryResult>
  /** The answer, if one still comes, means nothing any more. */
  abort(): void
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
      return await ipc.compare.run({ connectionId, sql, maxRows: MAX_COMPARE_ROWS, runId })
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
      // The next connection reads for somebody else, and the last one ended with its reads.
      if (isOpen && useSession.getState().activeConfig?.id !== openId) return
      const cancelled = isOpen ? ipc.query.cancelAux(runId) : ipc.compare.cancel(runId)
      cancelled.catch(() => {}) // it goes on to its end, and nobody listens
    },
  }
}
