// Reads a row of a table as it is now, with the values that a commit compares.

import { dialectFor } from '../../../shared/engines/sql-dialect'
import { ipc } from '../../base/ipc'
import type { SessionGet } from '../session/session'
import { binaryColumns } from '../tables/binary-columns'
import { cellToText } from '../tables/cell-to-text'
import { buildRowLookupSql } from '../tables/row-sql'
import { operatorSchemas, starOf } from '../tables/table-key'
import type { ColumnValue } from '../session/pending-edit'
import type { RowPlace } from '../tables/row-key-of'

/** Reads within the user's own transaction. Undefined when no row has this key any more. */
export async function readCurrentRow(
  get: SessionGet,
  place: RowPlace,
): Promise<ColumnValue[] | undefined> {
  const { activeConfig, schema, txnState } = get()
  const engine = activeConfig?.engine
  const dialect = dialectFor(engine)
  const { sql, params } = buildRowLookupSql({
    schema: place.schema,
    table: place.table,
    pkValues: place.pkValues,
    dialect,
    select: [starOf(schema, place.schema, place.table, dialect)],
    binaryColumns: binaryColumns(schema, engine, place),
    operatorSchemas: operatorSchemas(schema, place),
    // An open transaction of MySQL goes on seeing the row as it was.
    currentRead: txnState === 'active',
  })
  const { columns, rows } = await ipc.query.run(sql, params, { internal: true })
  const row = rows[0]
  return (
    row &&
    columns.map(({ name, dataTypeName: type, noEquality }, index) => ({
      column: name,
      type,
      value: cellToText(row[index]),
      ...(noEquality && { noEquality }),
    }))
  )
}
