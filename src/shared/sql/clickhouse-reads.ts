// Does a ClickHouse statement only read? The server's `readonly` still lets some others write a file, change
// another database or end somebody's query, so on a read-only connection nothing else is sent.

import { sqlReading } from './sql-reading'
import { skeletonKeyword, skeletonOf, sqlSkeleton } from './sql-skeleton'

/** These are the statements that return rows, and none of them changes anything. */
export function returnsClickhouseRows(sql: string): boolean {
  return refusedWord(sqlSkeleton(sql, 'clickhouse')) === undefined
}

/** Whether the statement answers with what it has stopped: with nothing at all where nothing matches. */
export function isClickhouseKill(sql: string): boolean {
  return skeletonKeyword(sqlSkeleton(sql, 'clickhouse')) === 'kill'
}

/** Names the kind of a statement that may do more than read; null for one that only reads. */
export function clickhouseWriteReason(sql: string): string | null {
  const reading = sqlReading('clickhouse')
  // Old servers end a comment at its first mark.
  const skeletons = [true, false].map((nestedComments) =>
    skeletonOf(sql, { ...reading, nestedComments }),
  )
  // A request has a session of its own, so these change nothing. The user reads why when they are run.
  const isHarmless = (skeleton: string) =>
    skeleton === '' || /^(?:use|set(?! default role))\b(?!.* parallel with )/.test(skeleton)
  const refused = skeletons.filter((skeleton) => !isHarmless(skeleton)).map(refusedWord)
  return refused.find((word) => word !== undefined) ?? null
}

function refusedWord(skeleton: string): string | undefined {
  if (/\bparallel with\b/.test(skeleton)) return 'PARALLEL WITH' // the second statement may do anything
  const keyword = skeletonKeyword(skeleton)
  if (keyword === 'with' && /\binsert into\b/.test(skeleton)) return 'INSERT'
  return READS.has(keyword) ? undefined : keyword.toUpperCase() || 'this statement'
}

const READS = new Set('select from with show describe desc explain exists check values'.split(' '))
