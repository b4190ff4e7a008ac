// How many rows can a statement return at most? One that surely fits into the first batch is ended in the same
// message, which spares a way to the server.

import { sqlSkeleton } from '../../shared/sql/sql-skeleton'

/** Infinity for anything that doesn't say so itself. */
export function mostRows(sql: string): number {
  const skeleton = sqlSkeleton(sql)
  if (CHANGES_ROWS.test(skeleton)) return /\breturning\b/.test(skeleton) ? Infinity : 0
  if (WITHOUT_ROWS.test(skeleton)) return 0
  const limit = READS.test(skeleton) && LAST_LIMIT.exec(skeleton)
  return limit ? Number(limit[1]) : Infinity
}

const CHANGES_ROWS = /^(?:insert|update|delete|merge)\b/
const WITHOUT_ROWS = new RegExp(
  `^(?:${[
    'create|alter|drop|truncate|comment|grant|revoke|reindex|refresh|vacuum|analyze|cluster|lock|do',
    'set|reset|discard|notify|listen|unlisten|prepare|deallocate|declare|close',
    'begin|start|commit|end|rollback|abort|savepoint|release',
  ].join('|')})\\b`,
)
const READS = /^(?:select|with|table|values)\b/
const LAST_LIMIT = / limit (\d+)(?: offset \d+)? ?;?$/
