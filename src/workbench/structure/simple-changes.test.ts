// Every offered change has to run as it is on its engine and do what it says.

import { expect, test } from 'vitest'
import { withSqlEngine } from '../../../tests/support/sql-engines'
import {
  buildAddColumnSql,
  buildRenameColumnSql,
  buildRenameTableSql,
  type NewColumn,
} from './simple-changes'

/**
 * Runs the statements from the builders on MySQL and SQLite, then checks, without an engine, which
 * input is refused and in what words. The first test sends its statements in order to one table,
 * so each relies on the names that the one before left behind. `column` fills in the fields that a
 * case does not care about.
 */
const column = (fields: Partial<NewColumn>): NewColumn => ({
  name: 'note',
  type: 'TEXT',
  notNull: false,
  defaultExpr: '',
  ...fields,
})

test.each(['mysql', 'sqlite'] as const)(
  '%s: a table changes and stays where it is',
  async (engine) => {
    await withSqlEngine(engine, async (run, schema) => {
      await run('CREATE TABLE items (id int)')
      // This row is older than the NOT NULL column added below, so the 7 read at the end shows
      // that the default reached existing rows.
      await run('INSERT INTO items VALUES (1)')
      // The result must not depend on the database that the session is in.
      if (engine === 'mysql') await run('USE information_schema')
      // The name holds both quote characters, so whichever one the engine quotes with has to be
      // escaped inside it.
      const sized = column({ name: ' a "new" `one` ', type: 'DECIMAL( 10 , 2 )' })
      await run(buildAddColumnSql(engine, schema, 'items', sized))
      const filled = column({ name: 'n', type: 'int', notNull: true, defaultExpr: ' 7 ' })
      await run(buildAddColumnSql(engine, schema, 'items', filled))
      await run(buildRenameColumnSql(engine, schema, 'items', 'n', 'order'))
      await run(buildRenameTableSql(engine, schema, 'items', ' Group '))
      const quoted = (name: string) => (engine === 'mysql' ? `\`${name}\`` : `"${name}"`)
      // ' Group ' was trimmed on the way. Both names are reserved words and must be quoted here
      // too.
      const [row] = await run(`SELECT ${quoted('order')} FROM ${quoted(schema)}.${quoted('Group')}`)
      expect(row).toEqual([7])
    })
  },
)

test('what cannot be built is refused in words', () => {
  const add = (fields: Partial<NewColumn>) => () =>
    buildAddColumnSql('mysql', 'db1', 'items', column(fields))
  expect(add({ type: 'varchar(200)' })()).toBe(
    'ALTER TABLE `db1`.`items` ADD COLUMN `note` varchar(200);',
  )
  for (const type of ['int unsigned', 'double precision']) expect(add({ type })).not.toThrow()
  for (const type of ['text[]', 'varchar(n)', 'numeric(10,-2)', `enum('a')`, 'int; DROP TABLE x']) {
    expect(add({ type })).toThrow(`"${type}" is not a valid column type`)
  }
  expect(add({ name: ' ' })).toThrow('Column name is required')
  expect(add({ notNull: true })).toThrow('needs a default')
  expect(() => buildRenameTableSql('sqlite', 'main', 'items', ' ')).toThrow('New name is required')
})
