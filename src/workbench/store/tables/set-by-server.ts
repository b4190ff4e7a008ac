// The columns whose values the server makes itself. It refuses any value that it is given for them.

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
