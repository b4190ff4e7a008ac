// May a statement change data? Only what is known to read counts as reading.

import { EXECUTED_COMMENT, explainAnalyzes, explainTarget } from './sql-skeleton'
import { skeletonKeyword, skeletonsToJudge } from './sql-skeleton'

/**
 * Lower-case first keywords that may begin a read on any engine. Being listed doesn't settle it:
 * writes still searches such a statement for a change, an INTO or a row lock. A word that reads on
 * one engine alone belongs in OTHER_READS.
 */
export const READ_HEADS: ReadonlySet<string> = new Set([
  'select',
  'show',
  'values',
  'table',
  'explain',
  'with',
])

/** What else only answers on one engine. DuckDB and ClickHouse can begin with FROM. */
const OTHER_READS: Readonly<Record<string, RegExp>> = {
  duckdb: new RegExp(
    String.raw`^(?:\(+ ?)?(?:from|summarize|describe|desc|pivot|unpivot)\b|^pragma (?:${[
      'table_info|storage_info|metadata_info|database_list|database_size|extension_versions',
      'show_tables|show_tables_expanded|show_databases|functions|collations|version|platform|user_agent',
    ].join('|')}) ?(?:\(|;|$)`,
  ),
  mysql:
    /^(?:describe|desc)\b(?!.*\banalyze\b)|^(?:help|checksum table)\b|^analyze (?:format ?= ?\S+ )?\(*select\b(?!.*\b(?:into|for update|for share|in share mode)\b)/,
  clickhouse: /^(?:describe|desc|exists|check|from)\b(?!.*\binto\b)/,
  sqlite: new RegExp(
    String.raw`^pragma (?:\w+ ?\. ?)?(?:(?:${[
      'table_info|table_xinfo|table_list|index_list|index_info|index_xinfo|foreign_key_list|foreign_key_check',
      'integrity_check|quick_check|database_list|collation_list|function_list|module_list|pragma_list|compile_options',
    ].join('|')}) ?(?:\(|;|$)|(?:${[
      'application_id|auto_vacuum|busy_timeout|cache_size|cache_spill|data_version|defer_foreign_keys|encoding',
      'foreign_keys|freelist_count|journal_mode|journal_size_limit|locking_mode|max_page_count|mmap_size',
      'page_count|page_size|recursive_triggers|schema_version|secure_delete|synchronous|temp_store',
      'threads|user_version|wal_autocheckpoint',
    ].join('|')}) ?(?:;|$))`,
  ),
}

export function looksLikeWriteSql(sql: string, engine?: string | null): boolean {
  // One writing statement makes the whole script a write, wherever it stands. If there is nothing
  // to judge, the answer is false.
  return skeletonsToJudge(sql, engine).some((skeleton) => writes(skeleton, engine))
}

function writes(skeleton: string, engine: string | null | undefined): boolean {
  const keyword = skeletonKeyword(skeleton)
  // This must come before the keyword is looked at, or a SELECT that carries such a comment would
  // pass as a read.
  if (skeleton.includes(EXECUTED_COMMENT)) return true
  // With no engine, or one that has no entry, the lookup gives undefined and the negation makes it
  // a write. So describe t reads on mysql but counts as a write when the engine is unknown. A
  // match here ends the judging, and the tests below are skipped. Each pattern must therefore rule
  // out INTO and locks itself, as the one for ANALYZE in mysql does.
  if (!READ_HEADS.has(keyword)) return !OTHER_READS[engine ?? '']?.test(skeleton)
  if (keyword === 'explain') {
    const target = explainTarget(skeleton)
    // A plan alone runs nothing, so explain delete from t is a read. With ANALYZE the target is
    // run and is judged like a statement of its own: explain analyze delete from t comes back here
    // as delete from t, which is a write. A target that again begins with EXPLAIN counts as a
    // write without a further look.
    return (
      explainAnalyzes(skeleton) && (skeletonKeyword(target) === 'explain' || writes(target, engine))
    )
  }
  // The words count at any depth, since the change may stand inside the parentheses: with d as
  // (delete from u returning *) select * from d begins and ends like a read.
  if (keyword === 'with' && /\b(insert|update|delete|merge|truncate)\b/.test(skeleton)) return true
  // SELECT … INTO makes a table or a file, and WITH … REPLACE INTO changes one.
  if ((keyword === 'select' || keyword === 'with') && /\binto\b/.test(skeleton)) return true
  // A locking read changes no values but holds rows against other sessions, so it counts as a
  // write. This is also the last test: a listed keyword that gets past it is a read.
  return /\bfor (update|no key update|share|key share)\b/.test(skeleton)
}
