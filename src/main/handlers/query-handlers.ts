// The statements that the user runs, on their way to the database and back.

import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'

export function queryHandlers({ session }: AppContext) {
  return {
    'ketrel:query:run': async (_sender, sent) => {
      const { sql, params } = typeof sent === 'string' ? { sql: sent } : sent
      const { result } = await session.callWorker({ kind: 'query', sql, params }, 'queryResult')
      return result
    },
    'ketrel:query:cancel': async () => {
      const { delivered, failed } = await session.callWorker({ kind: 'cancel' }, 'cancelled')
      if (failed) return 'failed'
      if (delivered === undefined) return 'unsupported'
      return delivered ? 'sent' : 'nothing-running'
    },
  } satisfies Handlers
}
