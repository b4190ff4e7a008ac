// What becomes of a value that is opened in an editor, changed a little and saved, on real servers.

import { afterEach, expect, test, vi } from 'vitest'
import { openTable, type TableEngine } from '../../../../tests/support/table-server'
import { rowsOfTable } from '../display-rows'
import type { GridModel } from '../grid-model'
import { cellTypesOf } from './cell-type'

const opened: { close(): unknown }[] = []
afterEach(async () => {
  for (const server of opened.splice(0)) await server.close()
  vi.unstubAllGlobals()
})

// A type, a value that is hard to keep, and the editor that its cells get.
const values: Record<TableEngine, [type: string, value: string, kind: string][]> = {
  postgres: [
    ['text', String.raw`E'it''s\r\n\\two\\\t\n ü\u2028🙂 '`, 'text'],
    ['char(5)', `'ab'`, 'text'],
    ['jsonb', `'{"n": 9007199254740993, "long": 0.12345678901234567890, "s": "\\u00e9"}'`, 'json'],
    ['json', `'{"b" : 1.0,\n "a": 9007199254740993, "b": 1e2}'`, 'json'],
    ['jsonb', `'"a text"'`, 'json'],
    ['text[]', `ARRAY['a', NULL, 'NULL', '', E'x\r\ny', '"q"', 'c\\d', '{}']`, 'array'],
    ['int[]', `'[0:1][0:1]={{1,2},{3,4}}'`, 'array'],
    ['jsonb[]', `ARRAY['{"n": 9007199254740993}'::jsonb]`, 'array'],
    ['mood', `'so so'`, 'enum'],
    ['mood[]', `'{calm,"so so"}'`, 'array'],
    ['boolean', 'true', 'bool'],
    ['uuid', `'a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11'`, 'uuid'],
    ['bytea', `'\\x00ff5c'`, 'bytea'],
    ['timestamptz', `'2024-07-02 03:04:05.678901+02'`, 'timestamptz'],
    ['timestamp', `'infinity'`, 'timestamp'],
    ['date', `'0044-03-15 BC'`, 'date'],
    ['timetz', `'03:04:05.678901+05:30'`, 'time'],
    ['interval', `'1 day -00:00:01.5'`, 'text'],
    ['numeric', '12345678901234567890.1234567890', 'text'],
    ['float8', '0.30000000000000004', 'text'],
  ],
  mysql: [
    ['text', String.raw`'it''s\r\n\\two\\\t\n ü🙂 '`, 'text'],
    ['json', `'{"b" : 1.0, "a": 9007199254740993}'`, 'text'], // MariaDB keeps the text, and says so
    [`enum('calm','it''s, so so')`, `'it''s, so so'`, 'enum'],
    [`set('a','b')`, `'a,b'`, 'text'],
    ['blob', `X'00ff5c'`, 'bytea'],
    ['binary(4)', `X'00ff5c'`, 'bytea'],
    ['bit(9)', `b'101'`, 'bytea'],
    ['datetime(6)', `'2024-07-02 03:04:05.678901'`, 'timestamp'],
    ['time(3)', `'-838:59:58.999'`, 'time'],
    ['date', `'2024-07-02'`, 'date'],
    ['bigint unsigned', '18446744073709551615', 'text'],
    ['decimal(40,10)', '12345678901234567890.1234567890', 'text'],
    ['double', '0.30000000000000004', 'text'],
  ],
  sqlite: [
    ['TEXT', `'it''s' || char(13, 10) || '\\two\\ ü🙂 '`, 'text'],
    ['JSON', `'{"b" : 1.0, "a": 9007199254740993}'`, 'json'],
    ['BLOB', `X'00ff5c'`, 'bytea'],
    ['BOOLEAN', '1', 'bool'],
    ['DATETIME', `'2024-07-02T03:04:05.678Z'`, 'timestamp'],
    ['DATETIME', '1720000000', 'timestamp'],
    ['INTEGER', '9007199254740993', 'text'],
    ['REAL', '0.30000000000000004', 'text'],
    ['', '5', 'text'],
    ['', '2.5', 'text'],
    ['', `'007'`, 'text'],
  ],
}

test.each(['postgres', 'mysql', 'sqlite'] as const)(
  '%s: the text with which an editor opens is the value, whatever its kind',
  async (engine) => {
    const columns = values[engine].map(([type], n) => `c${n} ${type}`).join(', ')
    const firstRow = values[engine].map(([, value]) => value).join(', ')
    const { server, store, tab, loaded } = await openTable(engine, [
      ...(engine === 'postgres' ? [`CREATE TYPE mood AS ENUM ('calm', 'so so')`] : []),
      `CREATE TABLE t (id int PRIMARY KEY, ${columns})`,
      `INSERT INTO t VALUES (1, ${firstRow})`,
      'INSERT INTO t (id) VALUES (2)',
    ])
    opened.push(server)
    const { fillDown } = await import('./fill-down')
    const result = await loaded()
    const sources = {
      engine,
      schema: store().schema,
      tableSchema: server.schema,
      tableName: 't',
    }
    const kinds = cellTypesOf(result.columns, sources).map(({ kind }) => kind)
    expect(kinds).toEqual(['text', ...values[engine].map(([, , kind]) => kind)])

    const rows = rowsOfTable(tab().id, result, ['id'], new Map())
    const { cellTextOf } = await import('../cell-display')
    await fillDown({
      tab: tab(),
      result,
      rows,
      range: { r0: 0, r1: 1, p0: 1, p1: kinds.length - 1 },
      columns: result.columns.map((col, originalIndex) => ({ col, originalIndex })),
      textAt: (row: number, col: number) => cellTextOf(rows[row]!, col),
      masking: { isHidden: () => false },
    } as unknown as GridModel)
    await store().commitPendingEdits()

    for (const [n, [type]] of values[engine].entries()) {
      const exact = {
        postgres: `c${n}::text`,
        mysql: `hex(c${n})`,
        sqlite: `typeof(c${n}) || hex(c${n})`,
      }[engine]
      const [before, after] = await server.elsewhere(`SELECT ${exact} FROM t ORDER BY id`)
      expect(before, type).not.toBeNull()
      expect(after, type).toBe(before)
    }
  },
)

test('no cell is left out without a word, and each for its own reason', async () => {
  const { server, store, tab, loaded, edits } = await openTable('postgres', [
    'CREATE TABLE t (id int PRIMARY KEY, a text, twice int GENERATED ALWAYS AS (id * 2) STORED, b text)',
    `INSERT INTO t (id, a, b) VALUES (1, 'x', 'x'), (2, 'x', 'x'), (3, 'x', 'x')`,
  ])
  opened.push(server)
  const { setSelectionNull, stageWrites } = await import('./stage-cells')
  const { useGridMessage } = await import('./grid-messages')
  const result = await loaded()
  const block = (r0: number, r1: number) =>
    ({
      tab: tab(),
      result,
      anchor: { row: r0, col: 1 },
      range: { r0, r1, p0: 1, p1: 3 },
      rows: rowsOfTable(tab().id, result, ['id'], store().pendingEditsByTab),
      columns: result.columns.map((col, originalIndex) => ({ col, originalIndex })),
      masking: { isHidden: (row: number, col: number) => row === 1 && col === 3 },
    }) as unknown as GridModel
  const shown = () => useGridMessage.getState().message?.text

  expect(setSelectionNull(block(0, 0))).toBe(true)
  expect(edits()).toMatchObject([{ column: 'a' }, { column: 'b' }])
  expect(shown()).toBe('Set to NULL: 2 cells staged · 1 skipped (columns that the server sets).')
  expect(setSelectionNull(block(1, 2))).toBe(false)
  expect(edits()).toHaveLength(3) // up to the masked cell
  expect(shown()).toContain('this cell is masked')

  const writesTo = (cells: [row: number, col: number][]) =>
    stageWrites(
      block(0, 2),
      cells.map(([row, col]) => ({ row, col, value: 'y' })),
      { verb: 'Pasted' },
    )
  writesTo([
    [0, 1],
    [0, 2],
    [1, 3],
  ])
  expect(shown()).toBe(
    'Pasted: 1 cell staged · 2 skipped (masked cells, columns that the server sets).',
  )
  expect(edits()[0]).toMatchObject({ newValue: 'y' })

  const { undoBulkEdit } = await import('./undo-bulk-edit')
  expect(undoBulkEdit('another tab')).toBe(false)
  expect(undoBulkEdit(tab().id)).toBe(true)
  expect(edits()).toMatchObject([{ newValue: null }, { newValue: null }, { newValue: null }]) // as before the paste
  writesTo([[0, 1]])
  store().updateCell(0, 3, 'typed since')
  expect(undoBulkEdit(tab().id)).toBe(false)

  store().deleteRows([2])
  writesTo([[2, 1]])
  expect(shown()).toBe('Nothing was staged · 1 skipped (rows marked for deletion or not loaded).')
})

test('a table without a key says why its cells cannot be changed', async () => {
  const { server, tab } = await openTable('mysql', ['CREATE TABLE t (a int)'])
  opened.push(server)
  const { mayEdit } = await import('../may-edit')
  const { useGridMessage } = await import('./grid-messages')
  expect(mayEdit({ writable: false, tab: tab() } as GridModel)).toBe(false)
  expect(useGridMessage.getState().message?.text).toMatch(/no primary key/)
})
