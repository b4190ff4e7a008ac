// Must a statement run outside the transaction that a driver would open for it? Some statements manage
// transactions themselves, others are refused by the server within one.

import { leadingKeyword, sqlSkeleton } from './sql-skeleton'

const managesTransactions = new Set([
  'begin',
  'start',
  'commit',
  'end',
  'rollback',
  'abort',
  'savepoint',
  'release',
  'vacuum',
  'checkpoint',
  'discard',
  'listen',
  'unlisten',
])

export function isTxnExemptSql(sql: string, engine?: string | null): boolean {
  const skeleton = sqlSkeleton(sql, engine)
  const keyword = leadingKeyword(sql, engine)
  if (managesTransactions.has(keyword)) return !/^begin not atomic\b/.test(skeleton) // MariaDB's block
  if (/^(create|drop|reindex|alter)$/.test(keyword) && /\bconcurrently\b/.test(skeleton))
    return true
  return (
    /^prepare transaction\b/.test(skeleton) ||
    /^(create|drop|alter) (database|tablespace|subscription)\b/.test(skeleton) ||
    /^alter system\b/.test(skeleton) ||
    /^reindex (system|database)\b/.test(skeleton)
  )
}
