// Why may a model not run this statement, although it only reads? Some tables and functions of the servers
// return the values of other tables under names that say nothing about them, so nothing would be masked.

import { isSqlEngine, type SqlEngine } from '../engines/engine-caps'
import { skeletonsOfCalls } from '../sql/function-calls'
import { sqlSkeletonWithNames } from '../sql/sql-skeleton'

/** Returns the reason in words for the model; undefined when it may run the statement. */
export function modelReadRefusal(sql: string, engine?: string | null): string | undefined {
  const refused = VALUES_OF_OTHERS[isSqlEngine(engine) ? engine : 'postgres']
  const skeletons = skeletonsOfCalls(sql, engine)
  const found = skeletons.map((skeleton) => refused.exec(skeleton)?.[0]).find(Boolean)
  if (found) {
    return `${found} holds passwords or samples of other tables' values. Read the tables themselves.`
  }
  // A name written with escapes may spell any of the refused ones, or a view whose columns would be masked.
  const isSpelled = skeletons.some((skeleton) => /\bu& ?"_"/.test(skeleton))
  if (isSpelled) return 'Write names as they are, without U&.'
  const hasEscape = engine === 'clickhouse' && sqlSkeletonWithNames(sql, engine).includes('\\')
  return hasEscape ? 'Write names as they are, without backslashes.' : undefined
}

const VALUES_OF_OTHERS: Record<SqlEngine, RegExp> = {
  postgres: anyOf(`
    pg_stats pg_stats_ext pg_stats_ext_exprs pg_statistic pg_statistic_ext_data
    pg_authid pg_shadow pg_user_mapping pg_user_mappings pg_subscription
    table_to_xml table_to_xml_and_xmlschema schema_to_xml schema_to_xml_and_xmlschema
    database_to_xml database_to_xml_and_xmlschema cursor_to_xml`),
  mysql: anyOf(`
    mysql.user mysql.global_priv mysql.servers mysql.password_history mysql.slave_master_info
    mysql.column_stats information_schema.column_statistics procedure\\s+analyse`),
  sqlite: anyOf('sqlite_stat3 sqlite_stat4'),
  duckdb: anyOf('summarize pragma_storage_info'),
  clickhouse: anyOf('system.users'),
}

function anyOf(names: string): RegExp {
  const either = names.trim().split(/\s+/).join('|').replaceAll('.', ' ?\\. ?')
  return new RegExp(`\\b(?:${either})\\b`)
}
