// What to do with a request that met a dead connection: connect anew and send it again, only connect
// anew because it may have taken effect, or nothing at all?

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { WorkerRequestInput, WorkerRequestKind } from '../../shared/protocol/worker-request'
import { isRedisReadCommand } from '../../shared/redis/classify-redis-command'
import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { isReplaySafeSql } from '../../shared/sql/replay-safe-sql'

/** `retry-unsent`: sent again only if nothing of it had reached the server. */
export type RecoveryPolicy = 'retry' | 'retry-unsent' | 'reconnect-only' | 'none'

type JudgedByContent = 'query' | 'sidebandQuery' | 'explain' | 'redisCommand'

const POLICY_BY_KIND: Record<Exclude<WorkerRequestKind, JudgedByContent>, RecoveryPolicy> = {
  ping: 'none',
  connect: 'none',
  connectCancel: 'none',
  testConnect: 'none',
  disconnect: 'none',
  setStatementTimeout: 'none',
  compareQuery: 'none',
  compareSchema: 'none',
  compareCancel: 'none',
  exportCancel: 'none',
  importCancel: 'none',

  cancel: 'reconnect-only',
  cancelAux: 'reconnect-only',
  beginTxn: 'reconnect-only',
  commitTxn: 'reconnect-only',
  rollbackTxn: 'reconnect-only',
  safeRunStart: 'reconnect-only',
  safeRunFinish: 'reconnect-only',
  safeRunUndoLast: 'reconnect-only',
  commitEditBatch: 'retry-unsent',
  applyDdl: 'reconnect-only',
  importRun: 'reconnect-only',
  exportQuery: 'retry-unsent',
  exportRows: 'reconnect-only',
  sqliteBackup: 'reconnect-only',
  pgNotify: 'reconnect-only', // listeners would hear it twice
  redisWrite: 'reconnect-only',
  redisDeleteKey: 'reconnect-only',
  redisBulkDelete: 'reconnect-only',
  redisSetTtl: 'reconnect-only',
  redisSubscribe: 'reconnect-only',
  redisUnsubscribe: 'reconnect-only',
  redisDeleteByPattern: 'reconnect-only',
  redisCancel: 'reconnect-only',
  osCreateIndex: 'reconnect-only',
  osDeleteIndex: 'reconnect-only',
  osRequest: 'reconnect-only',
  osSql: 'reconnect-only',
  osCancel: 'reconnect-only',

  introspect: 'retry',
  aiQuery: 'retry',
  pgListen: 'retry',
  pgUnlisten: 'retry',
  redisScan: 'retry',
  redisGetKey: 'retry',
  redisOverview: 'retry',
  redisAnalyze: 'retry',
  redisSlowlog: 'retry',
  osOverview: 'retry',
  osMapping: 'retry',
  osSearch: 'retry',
  osAliases: 'retry',
  osIlm: 'retry',
  osFieldStats: 'retry',
}

/** The engine tells how the SQL is read; without one it is read as PostgreSQL does. */
export function recoveryPolicy(
  request: Omit<WorkerRequestInput, 'id'>,
  engine?: ConnectionEngine,
): RecoveryPolicy {
  const judged = request as WorkerRequestInput
  switch (judged.kind) {
    case 'query':
      if (judged.isRead || isReplaySafeSql(judged.sql, engine)) return 'retry'
      return isOfTransaction(judged.sql, engine) ? 'reconnect-only' : 'retry-unsent'
    case 'sidebandQuery': // with a time limit it is one of the page's own reads
      return (judged.timeoutMs ?? 0) > 0 || isReplaySafeSql(judged.sql, engine)
        ? 'retry'
        : 'retry-unsent'
    case 'explain':
      return judged.analyze ? 'retry-unsent' : 'retry'
    case 'redisCommand':
      return isRedisReadCommand(judged.parts) ? 'retry' : 'reconnect-only'
    default:
      return POLICY_BY_KIND[judged.kind]
  }
}

/** Whether the statement begins, divides or ends a transaction, and so belongs to those around it. */
function isOfTransaction(sql: string, engine: ConnectionEngine | undefined): boolean {
  return TRANSACTION_VERBS.has(leadingKeyword(sql, engine))
}

const TRANSACTION_VERBS: ReadonlySet<string> = new Set([
  ...['begin', 'start', 'commit', 'end', 'rollback', 'abort', 'savepoint', 'release', 'xa'],
])
