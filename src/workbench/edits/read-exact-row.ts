// A row as the server writes it. The page holds documents as values, and on the way there long numbers were
// rounded or became strings; whoever writes a document back must start from its own text.

import { dialectFor } from '../../shared/engines/sql-dialect'
import type { SchemaColumn } from '../../shared/schema/schema-info'
import { ipc } from '../ipc'
import type { SessionGet } from '../store/session'
import { binaryColumns } from '../tables/binary-columns'
import { cellToText } from '../tables/cell-to-text'
import { buildRowLookupSql } from '../tables/row-sql'
import type { KeyValues } from './row-key-of'

export interface RowPlace {
  readonly schema: string
  readonly table: string
  readonly pkValues: KeyValues
}

/** Undefined when no row has this key any more. */
export async function readExactRow(
  get: SessionGet,
  place: RowPlace,
  columns: readonly SchemaColumn[],
): Promise<Record<string, string | null> | undefined> {
  const { activeConfig, schema } = get()
  const dialect = dialectFor(activeConfig?.engine)
  const select = columns.map(({ name, dataType }) => {
    const quoted = dialect.quoteIdent(name)
    return /^json/i.test(dataType) ? `${dialect.textCast(quoted)} AS ${quoted}` : quoted
  })
  const { sql, params } = buildRowLookupSql({
    ...{ ...place, dialect, select },
    binaryColumns: binaryColumns(schema, activeConfig?.engine, place),
  })
  const result = await ipc.query.run(sql, params, { internal: true })
  const row = result.rows[0]
  if (!row) return undefined
  const texts = result.columns.map(({ dataTypeName }, index) =>
    cellToText(row[index], dataTypeName),
  )
  return Object.fromEntries(columns.map(({ name }, index) => [name, texts[index] ?? null]))
}
