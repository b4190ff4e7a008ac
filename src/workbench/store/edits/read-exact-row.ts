// Reads a row as the server writes it. The page holds documents and numbers as values, which no longer show
// how they were written; whoever writes one back must start from the server's own text.

import { dialectFor, type SqlDialect } from '../../../shared/engines/sql-dialect'
import type { SchemaColumn } from '../../../shared/schema/schema-info'
import { ipc } from '../../base/ipc'
import type { SessionGet } from '../session/session'
import { binaryColumns } from '../tables/binary-columns'
import { cellToText } from '../tables/cell-to-text'
import { buildRowLookupSql } from '../tables/row-sql'
import type { StoredValue } from '../session/pending-edit'
import { operatorSchemas } from '../tables/table-key'
import { assertSingleTimes } from './repeated-times'
import type { RowPlace } from '../tables/row-key-of'

/** Undefined when no row has this key any more. */
export async function readExactRow(
  get: SessionGet,
  place: RowPlace,
  columns: readonly SchemaColumn[],
): Promise<Record<string, StoredValue> | undefined> {
  await assertSingleTimes(get, place)
  const { activeConfig, schema } = get()
  const dialect = dialectFor(activeConfig?.engine)
  const { engine, quoteIdent } = dialect
  const select = columns.map((column) => exactly(dialect, column))
  if (engine === 'sqlite') select.push(...columns.map(({ name }) => `typeof(${quoteIdent(name)})`))
  const { sql, params } = buildRowLookupSql({
    ...place,
    dialect,
    select,
    binaryColumns: binaryColumns(schema, engine, place),
    operatorSchemas: operatorSchemas(schema, place),
  })
  const row = (await ipc.query.run(sql, params, { internal: true })).rows[0]
  if (!row) return undefined
  return Object.fromEntries(
    columns.map((column, index) => {
      const value = row[index]
      const isFloat = isMysqlFloat(dialect, column) && typeof value === 'number'
      const text = cellToText(isFloat ? shortestFloat(value) : value)
      return [column.name, { text, storage: row[columns.length + index] as StoredValue['storage'] }]
    }),
  )
}

function exactly(dialect: SqlDialect, column: SchemaColumn): string {
  const name = dialect.quoteIdent(column.name)
  if (isMysqlFloat(dialect, column)) return `${name} + 0e0` // without the sum, the server rounds it to six digits
  // Any type may be a document under another name, so all are cast to text. Only these two arrive exactly as
  // they are, and a cast would change them.
  const isCast = dialect.engine === 'postgres' && !/^(?:inet|bpchar)$/.test(column.dataType)
  return isCast ? dialect.textCast(name) : name
}

function isMysqlFloat({ engine }: SqlDialect, { dataType }: SchemaColumn): boolean {
  return engine === 'mysql' && /^float\b/i.test(dataType)
}

/** The shortest number that is the same in four bytes: 0.1 for 0.10000000149011612. */
function shortestFloat(value: number): number {
  const rounded = [6, 7, 8, 9].map((digits) => Number(value.toPrecision(digits)))
  return rounded.find((candidate) => Math.fround(candidate) === value) ?? value
}
