// Which import is proposed for a file, and which SQL does safe mode judge it by?

import { expect, test } from 'vitest'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { newColumnsFor, targetsFor, type ColumnMapping } from './column-mapping'
import { tableNameFrom } from './column-names'
import { planImport } from './import-job'

/**
 * Starts from a CSV preview without columns or rows and lays the given fields over it last, so a
 * test names only what it is about. The `csv` settings stay in place even when `format` is
 * overridden with 'sql'.
 */
function previewOf(preview: Partial<ImportPreviewResult>): ImportPreviewResult {
  const csv = { delimiter: ',', quote: '"', header: true, nullString: '' }
  const content = { columns: [], rows: [], types: [], truncated: false }
  return { path: '/home/me/a.csv', format: 'csv', size: 1, csv, ...content, ...preview }
}

test('new columns get names that the server takes, each of them once', () => {
  // Each label stands for one rule: two labels that both become order_id are told apart by a
  // suffix, a blank one is named after its place (third, so column_3), and a leading digit gets an
  // underscore. Long names are cut by bytes rather than characters: 55 times a is 55 bytes, while
  // é takes two bytes in UTF-8, so 27 of them make 54 and one more would make 56.
  const labels = [
    'Order ID',
    'order-id',
    ' ',
    '2nd value',
    'a'.repeat(60),
    'é'.repeat(40),
    'Größe €',
  ]
  expect(newColumnsFor({ columns: labels, types: ['bigint'] }).map(({ name }) => name)).toEqual([
    ...[
      'order_id',
      'order_id_2',
      'column_3',
      '_2nd_value',
      'a'.repeat(55),
      'é'.repeat(27),
      'größe',
    ],
  ])
  expect(tableNameFrom('Sales Report.2024.csv')).toBe('sales_report_2024')
})

// The values are the labels of the file, whether it has an order, and the expected targets. In the
// first row userid goes to user_id, which comes before userid in the list, and x stays null
// because places count only where no label fits by name.
test.each([
  ['by name, however it is written', ['userid', 'E-Mail', 'x'], true, ['user_id', 'e mail', null]],
  ['by place, where no name fits', ['column 1', 'column 2'], true, ['id', 'user_id']],
  ['not by place, where the file has no order', ['a', 'b'], false, [null, null]],
])('columns are mapped %s', (_, labels, hasOrder, targets) => {
  expect(targetsFor(labels, ['id', 'user_id', 'userid', 'e mail'], { hasOrder })).toEqual(targets)
})

const preview = previewOf({ columns: ['id', 'name'], types: ['integer', 'text'] })
const plan = (mapping: ColumnMapping, name = 'Items') =>
  planImport({ fileName: 'a.csv', preview, mapping, table: { schema: 'public', name } })

test('a new table is made by the import itself', () => {
  const [id, name] = newColumnsFor(preview)
  // With id left out, name still has source 1, its place in the file and not its place among the
  // imported columns.
  expect(plan({ into: 'new', columns: [{ ...id!, isImported: false }, name!] })).toMatchObject({
    state: 'ready',
    job: {
      columns: [{ target: 'name', source: 1, proposedType: 'text' }],
      preStatements: ['CREATE TABLE public."Items" (\n  name text\n)'],
    },
    sql: expect.stringContaining('up to 1000 rows'),
  })
})

// The first two messages come from checkTargets; the third is thrown while the CREATE TABLE
// statement is built, and planImport turns both kinds into a refusal.
test.each<[string, ColumnMapping]>([
  ['Map at least one column', { into: 'existing', targets: [null, null] }],
  ['Column "id" is mapped twice', { into: 'existing', targets: ['id', 'id'] }],
  [
    '"int; DROP" is not a valid type',
    { into: 'new', columns: [{ name: 'a', type: 'int; DROP', isImported: true }] },
  ],
])('refused: %s', (problem, mapping) => {
  expect(plan(mapping)).toEqual({ state: 'refused', problem })
})

// The trailing line comment in the first row would swallow the next statement if the two were
// joined on one line. In the second, 8 + 392 characters make a statement of 400 whose quote is
// still open. Twenty statements count as a beginning even when `truncated` is false.
test.each([
  ['all that runs', ['SELECT 1 -- one', 'DROP TABLE a'], false, true],
  [
    'a beginning, when a statement is cut',
    [`SELECT '${'a'.repeat(392)}`, 'DROP TABLE a'],
    false,
    false,
  ],
  ['a beginning, when the file goes on', ['DROP TABLE a'], true, false],
  ['a beginning, when there may be more statements', Array(20).fill('DROP TABLE a'), false, false],
])('of a script, safe mode sees %s', (_, statements, truncated, isWhole) => {
  const preview = previewOf({ format: 'sql', statements, truncated })
  const mapping: ColumnMapping = { into: 'new', columns: [] }
  const planned = planImport({
    fileName: 'a.sql',
    preview,
    mapping,
    table: { schema: 'app', name: '' },
  })
  // Besides failing the test, the throw narrows the type, since only a ready plan has `job`, `sql`
  // and `isWhole`.
  if (planned.state !== 'ready') throw new Error('A script needs no table.')
  // The table name was left empty, so it is taken from a.sql.
  expect(planned.job).toMatchObject({ schema: 'app', table: 'a' })
  expect(planned.isWhole).toBe(isWhole)
  // Whatever stands before it, no statement is hidden.
  expect(splitSqlStatements(planned.sql).at(-1)).toMatch(/DROP TABLE a$/)
})
