// Changes of a database's structure, with what became of each statement in the audit log.

import { DdlApplyRequest, type DdlApplyResult } from '../../shared/jobs/ddl'
import type { AppContext } from '../app-context'
import type { AuditedStatement } from '../store/store'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

export const READ_ONLY_MESSAGE = 'This connection is read-only — it cannot be changed.'

export function structureHandlers({ session, audit }: AppContext) {
  return {
    'ketrel:structure:apply': async (_sender, sent) => {
      const request = validated(DdlApplyRequest, sent)
      const origin = await session.origin()
      if (session.isReadOnly) throw new Error(READ_ONLY_MESSAGE)
      const ts = Date.now()
      const { result } = await session.callWorker({ kind: 'applyDdl', request }, 'ddlResult')
      const details = { source: 'structure', ts, durationMs: Date.now() - ts } as const
      const statements = whatRan(request, result).map((ran) => ({ ...ran, ...details }))
      audit.recordAuditStatements(origin, statements)
      return result
    },
  } satisfies Handlers
}

/** Lists the statements for the audit log. Those before a failed one count as done only if the server kept them. */
function whatRan(
  { transactional, concurrent }: DdlApplyRequest,
  { executed, error }: DdlApplyResult,
): Pick<AuditedStatement, 'sql' | 'error'>[] {
  const all = [...transactional, ...concurrent]
  if (!error) return all.map((sql) => ({ sql }))
  const notKept = `Part of a change that failed: ${error.message}`
  return [
    ...all.slice(0, error.index).map((sql, index) => {
      return index < executed ? { sql } : { sql, error: notKept }
    }),
    { sql: error.statement, error: error.message },
  ]
}
