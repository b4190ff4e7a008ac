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

/** DuckDB can leave out the SELECT, and has PRAGMAs that only answer. */
const DUCKDB_READS = new RegExp(
  String.raw`^(?:\(+ ?)?(?:from|summarize|describe|desc)\b|^pragma (?:${[
    'table_info|storage_info|metadata_info|database_list|database_size|extension_versions',
    'show_tables|show_tables_expanded|show_databases|functions|collations|version|platform|user_agent',
  ].join('|')}) ?(?:\(|;|$)`,
)

export function looksLikeWriteSql(sql: string, engine?: string | null): boolean {
  return skeletonsToJudge(sql, engine).some((skeleton) => writes(skeleton, engine))
}

function writes(skeleton: string, engine: string | null | undefined): boolean {
  const keyword = skeletonKeyword(skeleton)
  if (skeleton.includes(EXECUTED_COMMENT)) return true
  if (!READ_HEADS.has(keyword)) return engine !== 'duckdb' || !DUCKDB_READS.test(skeleton)
  if (keyword === 'explain') {
    const target = explainTarget(skeleton)
    return (
      explainAnalyzes(skeleton) && (skeletonKeyword(target) === 'explain' || writes(target, engine))
    )
  }
  if (keyword === 'with' && /\b(insert|update|delete|merge|truncate)\b/.test(skeleton)) return true
  // SELECT … INTO makes a table or a file, and WITH … REPLACE INTO changes one.
  if ((keyword === 'select' || keyword === 'with') && /\binto\b/.test(skeleton)) return true
  return /\bfor (update|no key update|share|key share)\b/.test(skeleton)
}
