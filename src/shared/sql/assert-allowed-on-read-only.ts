// May this request go to the worker while the connection is read-only? Every request is judged here,
// before anything is sent.

import { isOsReadRequest, isReadOnlyOsSql } from '../opensearch/read-policy'
import type { WorkerRequest } from '../protocol/worker-request'
import { isRedisReadCommand } from '../redis/classify-redis-command'
import { sqlReadOnlyEscapeReason } from './read-only-escape-reason'
import { splitSqlStatements } from './split-statements'

export class ReadOnlyViolationError extends Error {
  override readonly name = 'ReadOnlyViolationError'

  constructor(what: string, advice = 'Edit the connection to turn off read-only.') {
    super(`Read-only connection: ${what} is not allowed. ${advice}`)
  }
}

type Request = { readonly kind: WorkerRequest['kind'] | 'adminRestore' }

/** Throws `ReadOnlyViolationError` when the request would change something. */
export function assertAllowedOnReadOnly(request: Request, engine?: string): void {
  const refused = refusedPart(request as { kind: string } & Record<string, unknown>, engine)
  if (refused !== null) throw new ReadOnlyViolationError(refused)
}

function refusedPart(
  request: { kind: string } & Record<string, unknown>,
  engine = 'postgres',
): string | null {
  const text = (field: string) => {
    const value = request[field]
    return typeof value === 'string' ? value : ''
  }
  switch (request.kind) {
    case 'query':
    case 'sidebandQuery':
    case 'aiQuery':
    case 'exportQuery':
      return scriptReason(engine, text('sql'))
    case 'redisCommand': {
      const parts = Array.isArray(request.parts) ? request.parts.map(String) : []
      return isRedisReadCommand(parts) ? null : (parts[0]?.toUpperCase() ?? 'COMMAND')
    }
    case 'redisDeleteByPattern':
      return request.dryRun === false ? 'deleting keys' : null
    case 'osSql':
      return text('query') === '' || isReadOnlyOsSql(text('query')) ? null : 'this SQL statement'
    case 'osRequest': {
      const method = text('method').toUpperCase()
      if (isOsReadRequest(method, text('path'), request.body)) return null
      return method === '' ? 'this request' : `${method} request`
    }
    default:
      return isWriteKind(request.kind) ? describeKind(request.kind) : null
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

function isWriteKind(kind: string): boolean {
  return !READ_KINDS.has(kind) && (WRITE_KINDS.has(kind) || WRITE_KIND_PATTERN.test(kind))
}

// Their names may sound like writes, but they stop or read something, work on a read-only session of
// their own, or end what could never write on this one.
const READ_KINDS = new Set<string>([
  'connect',
  'connectCancel',
  'testConnect',
  'compareQuery',
  'compareSchema',
  'compareCancel',
  'disconnect',
  'setStatementTimeout',
  'cancel',
  'beginTxn',
  'commitTxn',
  'rollbackTxn',
  'safeRunFinish',
  'safeRunUndoLast',
  'redisCancel',
  'osCancel',
  'redisSubscribe',
  'redisUnsubscribe',
  'pgListen',
  'pgUnlisten',
  'importCancel',
  'exportCancel',
  'cancelAux',
  'exportRows',
  'sqliteBackup',
] satisfies WorkerRequest['kind'][])

const WRITE_KINDS = new Set<string>([
  'commitEditBatch',
  'applyDdl',
  'importRun',
  'redisWrite',
  'redisDeleteKey',
  'redisBulkDelete',
  'redisSetTtl',
  'osCreateIndex',
  'osDeleteIndex',
  'adminRestore',
  'safeRunStart',
  'pgNotify',
] satisfies Request['kind'][])

// Refuses a kind that was added later and forgotten above.
const WRITE_KIND_PATTERN =
  /write|delete|del$|remove|rem$|create|insert|update|upsert|put|set(?!tings)|ttl|rename|flush|drop|truncate|push|add$|reindex|bulk|commit/i

export function describeKind(kind: string): string {
  switch (kind) {
    case 'commitEditBatch':
      return 'committing grid edits'
    case 'applyDdl':
      return 'changing the table structure'
    case 'importRun':
      return 'importing data'
    case 'redisWrite':
      return 'writing keys'
    case 'redisDeleteKey':
    case 'redisBulkDelete':
      return 'deleting keys'
    case 'redisSetTtl':
      return 'changing a TTL'
    case 'osCreateIndex':
      return 'creating an index'
    case 'osDeleteIndex':
      return 'deleting an index'
    case 'adminRestore':
      return 'restoring a backup'
    case 'safeRunStart':
      return 'Safe Run of a write'
    default:
      return kind
  }
}
