// Why a statement may not run beside the user's, where only reads belong; null when it may. Whatever passes
// runs in a read-only transaction, so this only has to find what such a transaction lets through.

import { INTO_FILE } from '../../shared/sql/mysql-read-only-reason'
import {
  EXECUTED_COMMENT,
  skeletonKeyword,
  skeletonOf,
  sqlSkeleton,
} from '../../shared/sql/sql-skeleton'
import { sqlReading } from '../../shared/sql/sql-reading'

export function sideReadViolation(sql: string): string | null {
  // The session may have been told that a backslash is an ordinary character.
  const withoutBackslashes = skeletonOf(sql, { ...sqlReading('mysql'), backslashes: '' })
  return violationIn(sqlSkeleton(sql, 'mysql')) ?? violationIn(withoutBackslashes)
}

const reads = ['select', 'with', 'show', 'describe', 'desc', 'explain', 'values', 'table']

function violationIn(skeleton: string): string | null {
  if (skeleton.includes(EXECUTED_COMMENT)) return 'a version-specific comment is not allowed here'
  const keyword = skeletonKeyword(skeleton)
  if (keyword === '') return 'empty statement'
  if (!reads.includes(keyword)) return `${keyword.toUpperCase()} is not a read`
  if (INTO_FILE.test(skeleton)) {
    return 'SELECT … INTO OUTFILE writes a file'
  }
  return null
}
