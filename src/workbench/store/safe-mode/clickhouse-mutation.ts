// Does a text ask ClickHouse to rewrite stored data? It does so in the background, for as long as it takes,
// and nothing brings the old data back.

import { alterActions } from '../../../shared/sql/clickhouse-changes'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { sqlSkeleton } from '../../../shared/sql/sql-skeleton'

export type ClickhouseMutation = 'alter-update' | 'alter-delete' | 'delete' | 'update'

export const CLICKHOUSE_MUTATION_WARNING =
  'ClickHouse runs this as an asynchronous mutation: it rewrites data parts in the background, can take ' +
  'a long time on large tables and cannot be rolled back. The statement returns before the change is ' +
  'complete (check system.mutations).'

/** The kind of the first such statement, or null. */
export function clickhouseMutation(sql: string): ClickhouseMutation | null {
  for (const statement of splitSqlStatements(sql, 'clickhouse')) {
    const skeleton = sqlSkeleton(statement, 'clickhouse')
    for (const action of alterActions(skeleton) ?? []) {
      if (/^update\b/.test(action)) return 'alter-update'
      if (/^delete\b/.test(action)) return 'alter-delete'
    }
    if (/^delete\b/.test(skeleton)) return 'delete'
    if (/^update\b/.test(skeleton)) return 'update'
  }
  return null
}
