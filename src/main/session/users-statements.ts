// Which statements of a request are the user's own, and run in their session? The page sends others to show tables and
// to fill its lists.

import type { SentRequest } from '../../shared/protocol/worker-request'

/** Undefined for any other request. Empty for a file of statements, which nobody has read yet. */
export function usersStatements(request: SentRequest): readonly string[] | undefined {
  switch (request.kind) {
    case 'query':
      return request.internal ? undefined : [request.sql]
    case 'explain':
    case 'exportQuery':
    case 'safeRunStart':
      return [request.sql]
    case 'commitEditBatch':
      return [...new Set(request.updates.map(({ sql }) => sql))]
    case 'applyDdl':
      return [...(request.request.transactional ?? []), ...(request.request.concurrent ?? [])]
    case 'importRun':
      return []
    default:
      return undefined
  }
}
