// A PIVOT turns the values of a column into names of columns. Which names of a result are such values? Those that
// stand neither in the statement nor in the schema.

import { sensitiveKindByName } from '../../shared/masking/sensitive-name'
import type { ColumnMeta } from '../../shared/results/query-result'
import { sqlSkeletonWithNames } from '../../shared/sql/sql-skeleton'

export async function markPivoted(
  sql: string,
  columns: ColumnMeta[],
  readSchemaNames: () => Promise<readonly string[]>,
): Promise<ColumnMeta[]> {
  const skeleton = sqlSkeletonWithNames(sql, 'duckdb')
  if (!/\bpivot(?:_wider)?\b/.test(skeleton)) return columns
  const known = new Set([
    'count_star',
    ...wordsOf(sql),
    ...(await readSchemaNames()).flatMap(wordsOf),
  ])
  const pivotedFrom = pivotedColumn(skeleton)
  return columns.map((column) =>
    wordsOf(column.name).every((word) => known.has(word)) ? column : { ...column, pivotedFrom },
  )
}

function wordsOf(text: string): string[] {
  return text.toLowerCase().match(/[\p{L}\p{N}_]+/gu) ?? []
}

/** Returns the column whose values became names; a sensitive one, if there are several. */
function pivotedColumn(skeleton: string): string {
  const lists = [...skeleton.matchAll(/\b(?:on|for) ([^();]{1,500})/g)].map(([, list]) => list!)
  const names = lists.flatMap((list) =>
    wordsOf(list.split(/ (?:using|group|order|limit|in)\b/, 1)[0]!),
  )
  return names.find((name) => sensitiveKindByName(name)) ?? names[0] ?? ''
}
