// Saves the staged edits of a grid. Each edit is a statement of its own in the audit log; none is in the
// history, since nobody typed it.

import { CommitEditBatchRequest } from '../../shared/edits/edit-batch'
import { errorText } from '../../shared/errors/error-text'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

const CONFLICT = 'Rolled back: a row changed on the server since it was loaded.'

export function editHandlers({ session, audit }: AppContext) {
  return {
    'ketrel:query:commitEditBatch': async (_sender, sent) => {
      const { connectionGen, updates } = validated(CommitEditBatchRequest, sent)
      const origin = await session.origin()
      if (session.isReadOnly) {
        throw new Error('This connection is read-only — edits cannot be committed.')
      }
      const ts = Date.now()
      const record = (outcome: { error: string } | { affectedRows: number }) => {
        const details = { source: 'grid-commit', ts, durationMs: Date.now() - ts } as const
        const statements = updates.map(({ sql }) => ({ sql, ...details, ...outcome }))
        audit.recordAuditStatements(origin, statements)
      }
      try {
        const request = { kind: 'commitEditBatch', connectionGen, updates } as const
        const answer = await session.callWorker(request, 'editBatchResult')
        const { state, applied, conflicts = [] } = answer
        const hasConflicts = conflicts.length > 0
        record(hasConflicts ? { error: CONFLICT } : { affectedRows: 1 })
        return { state, applied, ...(hasConflicts && { conflicts }) }
      } catch (failure) {
        record({ error: errorText(failure) })
        throw failure
      }
    },
  } satisfies Handlers
}
