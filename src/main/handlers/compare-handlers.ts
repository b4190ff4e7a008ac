// Reads one side of a comparison: beside the user's statements on the open connection, or on a short
// session with another saved one.

import { isAgentReadSql } from '../../shared/ai/is-agent-read-sql'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { errorWithCode } from '../../shared/errors/error-code'
import { CompareRunRequest } from '../../shared/jobs/compare'
import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import { secretHider } from '../../shared/redaction/secret-hider'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

const MOST_ROWS = 200_000

export function compareHandlers({ session, isolated, vault }: AppContext) {
  return {
    'ketrel:compare:run': async (_sender, sent) => {
      const request = validated(CompareRunRequest, sent)
      const { connectionId, sql, maxRows = MOST_ROWS, runId, secrets } = request
      const open = await session.origin()
      const isOpen = connectionId === null || connectionId === open?.connectionId
      const engine = isOpen ? open?.engine : vault.getFullConnection(connectionId)?.engine
      if (!isSingleSqlStatement(sql, engine) || !isAgentReadSql(sql, engine)) {
        throw errorWithCode(
          'COMPARE_ONLY_READS',
          'rejected: Compare runs one read-only statement (SELECT, WITH, SHOW, EXPLAIN)',
        )
      }
      if (!isOpen) {
        const hide = secretHider(secrets, engine)
        return isolated.runIsolatedRead(connectionId, sql, maxRows, { runId, hide })
      }
      if (!isSqlEngine(engine)) throw new Error('no SQL connection')
      return (await session.callWorker({ kind: 'aiQuery', sql, maxRows, runId }, 'queryResult'))
        .result
    },
    'ketrel:compare:cancel': async (_sender, runId) => {
      if (!runId || typeof runId !== 'string') return
      await session.callWorker({ kind: 'compareCancel', runId }, 'cancelled')
    },
  } satisfies Handlers
}
