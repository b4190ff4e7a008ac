// May a statement change data? Only what is known to read counts as reading.

import { EXECUTED_COMMENT, explainAnalyzes, explainTarget } from './sql-skeleton'
import { skeletonKeyword, skeletonsToJudge } from './sql-skeleton'

export const READ_HEADS: ReadonlySet<string> = new Set([
  'select',
  'show',
  'values',
  'table',
  'explain',
  'with',
])

export function looksLikeWriteSql(sql: string, engine?: string | null): boolean {
  return skeletonsToJudge(sql, engine).some(writes)
}

function writes(skeleton: string): boolean {
  const keyword = skeletonKeyword(skeleton)
  if (!READ_HEADS.has(keyword) || skeleton.includes(EXECUTED_COMMENT)) return true
  if (keyword === 'explain') {
    const target = explainTarget(skeleton)
    return explainAnalyzes(skeleton) && (skeletonKeyword(target) === 'explain' || writes(target))
  }
  if (keyword === 'with' && /\b(insert|update|delete|merge|truncate)\b/.test(skeleton)) return true
  // SELECT … INTO makes a table or a file, and WITH … REPLACE INTO changes one.
  if ((keyword === 'select' || keyword === 'with') && /\binto\b/.test(skeleton)) return true
  return /\bfor (update|no key update|share|key share)\b/.test(skeleton)
}
