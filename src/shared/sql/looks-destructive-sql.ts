// Does a statement destroy enough to ask the user first?

import { clickhouseDestroys } from './clickhouse-changes'
import {
  explainAnalyzes,
  explainTarget,
  MARIADB_BLOCK,
  hasInOrder,
  skeletonKeyword,
  skeletonsToJudge,
} from './sql-skeleton'

export function looksDestructiveSql(sql: string, engine?: string | null): boolean {
  const judge = engine === 'clickhouse' ? clickhouseDestroys : destroys
  return skeletonsToJudge(sql, engine).some(judge)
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
      return has(/\b(drop|rename|truncate)\b/)
    case 'begin':
      return has(/^begin not atomic\b/) // a block of MariaDB, as DO is one of PostgreSQL
    case 'copy':
      return has(/\bfrom\b/) || has(CHANGE_WITHIN)
    case 'with':
      return has(/\b(delete|update|merge|truncate)\b/)
    case 'begin':
    case 'if':
    case 'case':
    case 'for':
    case 'loop':
    case 'repeat':
    case 'while':
      return has(MARIADB_BLOCK) && has(/\b(call|delete|drop|execute|truncate|update)\b/)
    case 'analyze': {
      const within = MARIADB_STATEMENT_WITHIN.exec(skeleton)?.[1]
      return within !== undefined && destroys(within)
    }
    case 'execute':
      return has(/^execute immediate\b/) // its text may be put together
    case 'prepare': {
      const statement = preparedStatement(skeleton)
      return has(/^prepare \S+ from\b/) || (!/^prepare\b/.test(statement) && destroys(statement))
    }
    case 'explain': {
      const target = explainTarget(skeleton)
      return explainAnalyzes(skeleton) && skeletonKeyword(target) !== 'explain' && destroys(target)
    }
    default:
      return has(/^create or replace (temp(orary)? )?table\b/) || has(CHANGE_WITHIN)
  }
}

// MariaDB runs the statement that follows these words.
const MARIADB_STATEMENT_WITHIN =
  /^analyze(?: format ?= ?\S+)? ((?:delete|update|with|drop|truncate|alter|call)\b.*)/

// A statement may hold another one in parentheses that changes rows, however it begins itself. The columns
// of a table may have the same names.
const CHANGE_WITHIN = /\( ?(delete from|merge into|update [^(),;]{1,300} set)\b/

/**
 * Returns the statement in `PREPARE name (types) AS statement`. It is judged now, since
 * nobody is asked when it is executed.
 */
function preparedStatement(skeleton: string): string {
  return skeleton.replace(/^prepare [^\s(]+ ?(?:\([^()]*(?:\([^()]*\)[^()]*)*\) ?)?as /, '')
}
