// What to do with a request that met a dead connection: connect anew and send it again, only connect
// anew because it may have taken effect, or nothing at all?

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { requestFacts, type RecoveryPolicy } from '../../shared/protocol/request-facts'
import type { SentRequest } from '../../shared/protocol/worker-request'
import { isRedisReadCommand } from '../../shared/redis/classify-redis-command'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { isReplaySafeSql } from '../../shared/sql/replay-safe-sql'
import { isSetRoleSql } from '../../shared/sql/set-role-sql'

/** The engine tells how the SQL is read; without one it is read as PostgreSQL does. */
export function recoveryPolicy(request: SentRequest, engine?: ConnectionEngine): RecoveryPolicy {
  if (onlyReads(request, engine)) return 'retry'
  if (request.kind === 'query' && isOfTransaction(request.sql, engine)) return 'reconnect-only'
  return requestFacts[request.kind].afterLoss
}

/** Whether the content of a request shows that it changes nothing. */
function onlyReads(request: SentRequest, engine?: ConnectionEngine): boolean {
  switch (request.kind) {
    case 'query':
      // A role ends with its session.
      return request.isRead || isSetRoleSql(request.sql) || isReplaySafeSql(request.sql, engine)
    case 'sidebandQuery': // with a time limit it is one of the page's own reads
      return (request.timeoutMs ?? 0) > 0 || isReplaySafeSql(request.sql, engine)
    case 'explain':
      return !request.analyze
    case 'redisCommand':
      return isRedisReadCommand(request.parts)
    default:
      return false
  }
}

/** Whether the statement begins, divides or ends a transaction, and so belongs to those around it. */
function isOfTransaction(sql: string, engine: ConnectionEngine | undefined): boolean {
  return TRANSACTION_VERBS.has(leadingKeyword(sql, engine))
}

const TRANSACTION_VERBS: ReadonlySet<string> = new Set([
  ...['begin', 'start', 'commit', 'end', 'rollback', 'abort', 'savepoint', 'release', 'xa'],
])
