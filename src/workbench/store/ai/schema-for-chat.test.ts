/*
 * Checks that mostRelevantFirst moves the tables a question is about to the front of a small
 * schema without losing or repeating one.
 */
import { expect, test } from 'vitest'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { mostRelevantFirst } from './schema-for-chat'

const names = ['accounts', 'audit', 'invoice_lines', 'invoices', 'orders', 'vendors', 'zones']
const schema: SchemaInfo = {
  schemas: [{ name: 'sales' }],
  tables: names.map((name) => ({ schema: 'sales', name, kind: 'table', rowCountEstimate: null })),
  columns: [],
  foreignKeys: [
    {
      schema: 'sales',
      table: 'invoices',
      column: 'vendor_id',
      constraintName: 'v',
      refSchema: 'sales',
      refTable: 'vendors',
      refColumn: 'id',
    },
  ],
} as never

// In the first case vendors comes third through its foreign key from invoices. In the second no
// full name occurs, so stems decide: "lines" and "invoice" cover invoice_lines, and "invoice"
// covers invoices.
test.each([
  [
    'the question, then the tab',
    ['unpaid invoices', 'SELECT * FROM zones'],
    ['invoices', 'zones', 'vendors'],
  ],
  ['what the question means', ['How many lines has each invoice?'], ['invoice_lines', 'invoices']],
  ['nothing', ['Hello'], ['accounts', 'audit']],
])('the first tables are those of %s', (_, texts, first) => {
  const ordered = mostRelevantFirst(schema, texts).map(({ name }) => name)
  expect(ordered.slice(0, first.length)).toEqual(first)
  expect(ordered).toHaveLength(names.length)
})
