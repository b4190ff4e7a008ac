/*
 * Runs relevantSchema on 33 tables, more than the 25 it keeps, and checks both which tables remain
 * and that the columns follow the same choice.
 */
import { expect, test } from 'vitest'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { relevantSchema } from './schema-for-task'

const names = [
  ...Array.from({ length: 30 }, (_, at) => `log_${at}`),
  'orders',
  'people',
  'Late Items',
]
const key = (table: string, refTable: string) => ({
  schema: 'public',
  table,
  column: 'x',
  refSchema: 'public',
  refTable,
  refColumn: 'id',
})
const schema = SchemaInfo.parse({
  schemas: [{ name: 'public' }],
  tables: names.map((name) => ({ schema: 'public', name, kind: 'table', rowCountEstimate: null })),
  columns: names.map((table) => ({
    schema: 'public',
    table,
    name: 'x',
    dataType: 'int',
    ordinal: 1,
  })),
  foreignKeys: [
    ...names.slice(0, 30).map((name) => key(name, 'people')),
    ...[key('orders', 'people'), key('orders', 'Late Items')],
  ],
})

// Results come in schema order, not by relevance. In the last case the two named tables take 2 of
// the 25 places and log_0 to log_22 the other 23; orders is a neighbour too, but stands after the
// logs and drops out.
test.each<[string, string, string[]]>([
  ['a table with those next to it', 'SELECT * FROM Orders', ['orders', 'people', 'Late Items']],
  ['one with an unusual name', 'FROM "Late Items"', ['orders', 'Late Items']],
  ['the first ones, if none is named', 'SELECT 1', names.slice(0, 25)],
  // Its 31 neighbours leave room for the tables that were named themselves.
  ['the named ones first', 'people, "Late Items"', [...names.slice(0, 23), 'people', 'Late Items']],
])('a model learns of %s', (_, text, expected) => {
  const sent = relevantSchema(schema, text)
  expect(sent.tables.map(({ name }) => name)).toEqual(expected)
  // Each table has exactly one column, so the columns must give the same list.
  expect(sent.columns.map(({ table }) => table)).toEqual(expected)
})
