// Does a statement destroy enough to ask the user first?

import {
  explainAnalyzes,
  explainTarget,
  hasInOrder,
  skeletonKeyword,
  skeletonsToJudge,
} from './sql-skeleton'

export function looksDestructiveSql(sql: string, engine?: string | null): boolean {
  return skeletonsToJudge(sql, engine).some(destroys)
}

function destroys(skeleton: string): boolean {
  const has = (words: RegExp) => words.test(skeleton)
  if (hasInOrder(skeleton, /\bon conflict\b/, /\bdo update\b/)) return true
  switch (skeletonKeyword(skeleton)) {
    case 'drop':
    case 'truncate':
    case 'delete':
    case 'merge':
    case 'do':
    case 'call':
      return true
    case 'update':
      return !has(/\bwhere\b/)
    case 'alter':
      return has(/\b(drop|rename)\b/)
    case 'copy':
      return has(/\bfrom\b/)
    case 'with':
      return has(/\b(delete|update|merge|truncate)\b/)
    case 'explain': {
      const target = explainTarget(skeleton)
      return explainAnalyzes(skeleton) && skeletonKeyword(target) !== 'explain' && destroys(target)
    }
    default:
      return false
  }
}
