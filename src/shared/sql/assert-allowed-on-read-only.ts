// May this request go to the worker while the connection is read-only? Every request is judged here,
// before anything is sent.

import { isOsReadRequest, isReadOnlyOsSql } from '../opensearch/read-policy'
import { requestFacts } from '../protocol/request-facts'
import type { SentRequest, WorkerRequestKind } from '../protocol/worker-request'
import { isRedisReadCommand } from '../redis/classify-redis-command'
import { sqlReadOnlyEscapeReason } from './read-only-escape-reason'
import { splitSqlStatements } from './split-statements'

export class ReadOnlyViolationError extends Error {
  override readonly name = 'ReadOnlyViolationError'

  constructor(what: string, advice = 'Edit the connection to turn off read-only.') {
    super(`Read-only connection: ${what} is not allowed. ${advice}`)
  }
}

/** Throws `ReadOnlyViolationError` when the request would change something. */
export function assertAllowedOnReadOnly(request: SentRequest, engine = 'postgres'): void {
  const refused = refusedPart(request, engine)
  if (refused !== null) throw new ReadOnlyViolationError(refused)
}

function refusedPart(request: SentRequest, engine: string): string | null {
  switch (request.kind) {
    case 'query':
    case 'sidebandQuery':
    case 'aiQuery':
    case 'exportQuery':
      return scriptReason(engine, request.sql)
    case 'redisCommand':
      return isRedisReadCommand(request.parts) ? null : request.parts[0]!.toUpperCase()
    case 'redisDeleteByPattern':
      return request.dryRun === false ? 'deleting keys' : null
    case 'osSql':
      // The next page of an answer is asked for without a statement.
      return request.query === '' || isReadOnlyOsSql(request.query) ? null : 'this SQL statement'
    case 'osRequest': {
      const { method, path, body } = request
      return isOsReadRequest(method, path, body) ? null : `${method} request`
    }
    default: {
      const { writes } = requestFacts[request.kind]
      return writes ? describeKind(request.kind) : null
    }
  }
}

// The rules on how a statement begins hold for each statement of a script.
function scriptReason(engine: string, sql: string): string | null {
  for (const statement of [sql, ...splitSqlStatements(sql, engine)]) {
    const reason = sqlReadOnlyEscapeReason(engine, statement)
    if (reason !== null) return reason
  }
  return null
}

/** What a request of this kind does, as a refusal names it. */
export function describeKind(kind: WorkerRequestKind): string {
  const { writes } = requestFacts[kind]
  return typeof writes === 'object' ? writes.by : 'this request'
}
