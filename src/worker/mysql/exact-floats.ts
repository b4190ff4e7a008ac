// MySQL writes a FLOAT with six digits, so that a table's file would hold 52.52 for 52.520008, and bring that back. As
// a DOUBLE, the server writes the number that is stored.

import { MYSQL } from '../../shared/engines/sql-dialect'
import type { ExportBatch } from '../driver'
import { floatCell, shortestFloat32 } from '../float-cell'
import type { MysqlSession } from './session'

/** Finds the columns and the table in our own queries for one. */
const NAME = '`(?:[^`]|``)*`'
const OF_TABLE = new RegExp(
  String.raw`^(SELECT (?:\*|${NAME}(?:, ${NAME})*))(\s+FROM (?:${NAME}\.)?${NAME})(?:\s|$)`,
)

/** Streams the rows of a query for a table. `stream` runs a statement. */
export async function* withExactFloats(
  session: MysqlSession,
  sql: string,
  stream: (sql: string) => AsyncGenerator<ExportBatch>,
): AsyncGenerator<ExportBatch> {
  const [, list = '', from = ''] = OF_TABLE.exec(sql) ?? []
  const names = list === '' ? [] : await columnsOf(session, `${list}${from} LIMIT 0`)
  const floats = names.flatMap(({ name, dataTypeName }, at) =>
    dataTypeName === 'float' ? { at, exact: `${MYSQL.quoteIdent(name)} + 0e0` } : [],
  )
  if (floats.length === 0) return yield* stream(sql)
  const exact = floats.map((float) => float.exact).join(', ')
  for await (const { columns, rows } of stream(`${list}, ${exact}${sql.slice(list.length)}`)) {
    for (const row of rows) {
      const values = row.splice(names.length)
      for (const [index, { at }] of floats.entries()) {
        const value = values[index]
        if (typeof value === 'number') row[at] = floatCell(shortestFloat32(Math.fround(value)))
      }
    }
    yield { columns: columns.slice(0, names.length), rows }
  }
}

async function columnsOf(session: MysqlSession, sql: string) {
  const statement = session.open(sql)
  while (await statement.next());
  return statement.columns
}
