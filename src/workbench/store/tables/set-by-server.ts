// The columns whose values the server makes itself. It refuses any value that it is given for them.

import type { InsertRules } from '../../../shared/exports/export-job'
import type { SchemaColumn, SchemaInfo } from '../../../shared/schema/schema-info'
import { tableColumns } from './table-key'

export function isSetByServer({ isGenerated, identity }: SchemaColumn): boolean {
  return isGenerated === true || identity === 'always'
}

export function columnsSetByServer(
  schema: SchemaInfo | null,
  name: string,
  table: string,
): ReadonlySet<string> {
  const columns = tableColumns(schema, name, table).filter(isSetByServer)
  return new Set(columns.map((column) => column.name))
}

/** What INSERT statements that bring a table's rows back must heed. Undefined where every column takes its value. */
export function insertRules(
  schema: SchemaInfo | null,
  name: string,
  table: string,
): InsertRules | undefined {
  const columns = tableColumns(schema, name, table)
  const computed = columns.filter(({ isGenerated }) => isGenerated).map((column) => column.name)
  const identity = columns.find((column) => column.identity === 'always')?.name
  if (computed.length === 0 && identity === undefined) return undefined
  return { computed, ...(identity !== undefined && { identity }) }
}
