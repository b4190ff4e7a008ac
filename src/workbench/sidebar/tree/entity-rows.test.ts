/*
 * Checks the rows of the sidebar's tree as plain data, without rendering anything. One small
 * schema serves nearly all the tests: buildEntityRows turns it and a set of choices into rows,
 * which are compared as indented names. The same rows are then fed to the functions that decide
 * what a key press does, so the shape of a row and the keyboard are tested together. The scores of
 * the fuzzy match are pinned to exact numbers, because the order of search results depends on
 * them. The last test sets a limit on processor time for a large schema.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../../tests/support/processor-time'
import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import { fuzzyMatch } from '../../ui/fuzzy-match'
import { treeKeyAction, typedRow } from '../../ui/tree-key-action'
import {
  buildEntityRows,
  canExpand,
  ENTITY_KIND_ORDER,
  rowName,
  type TreeChoices,
} from './entity-rows'

const table = (name: string, more: Partial<SchemaTable> = {}): SchemaTable => {
  return { schema: 'public', name, kind: 'table', rowCountEstimate: null, ...more }
}
const events = { schema: 'public', name: 'events' }
/**
 * The fixture is out of order on purpose of the assertions: events_2 stands before events_1, so
 * sorting shows. The parent of elsewhere_1 is old.events, which is not among the tables. Both
 * schemas have an orders, which tells whether schemas are kept apart, and the schema empty has no
 * tables at all.
 */
const schema: SchemaInfo = {
  schemas: [{ name: 'public' }, { name: 'old' }, { name: 'empty' }],
  tables: [
    table('words'),
    table('events', { kind: 'partitioned' }),
    table('events_2', { partitionOf: events }),
    table('events_1', { partitionOf: events }),
    table('elsewhere_1', { partitionOf: { schema: 'old', name: 'events' } }),
    table('Customer_orders', { kind: 'view' }),
    table('orders'),
    table('orders', { schema: 'old' }),
  ],
  columns: [],
  foreignKeys: [],
  routines: [
    {
      schema: 'public',
      name: 'order_total',
      kind: 'function',
      args: 'a int',
      returns: null,
      oid: 7,
    },
  ],
  sequences: [{ schema: 'old', name: 'orders_id_seq' }],
  types: [],
  extensions: [{ name: 'pgcrypto', schema: 'old', version: '1' }],
}
const nothingChosen: TreeChoices = {
  schemaName: 'public',
  kinds: new Set(ENTITY_KIND_ORDER),
  search: '',
  favorites: new Set(),
  expanded: new Set(),
}
const rows = (choices: Partial<TreeChoices> = {}) =>
  buildEntityRows(schema, { ...nothingChosen, ...choices })
/**
 * Indents a row by two spaces for each level below the first, so one list of strings checks order
 * and nesting at once.
 */
const names = (choices: Partial<TreeChoices> = {}) =>
  rows(choices).map((row) => '  '.repeat(row.level - 1) + rowName(row))

test('other schemas have sections, where none can be chosen', () => {
  // With tables as the one kind chosen, no Functions or Extensions come between the tables and the
  // other schemas.
  const choices = { withOtherSchemas: true, kinds: new Set(['table'] as const) }
  expect(names(choices).slice(-3)).toEqual(['words', 'old', 'empty'])
  expect(names({ ...choices, expanded: new Set(['schema:old']) }).slice(-3)).toEqual([
    ...['old', '  orders', 'empty'],
  ])
  // The schema old opens although its key is not in expanded, since one of its tables matches. In
  // the next line it is found by its name, regardless of case, but no table matches "OLD", so it
  // stays closed.
  expect(names({ ...choices, search: 'orders' })).toEqual(['orders', 'old', '  orders'])
  expect(names({ ...choices, search: 'OLD' })).toEqual(['old'])
})

test('favourites first, partitions under their table, other objects in sections', () => {
  // The partitions of events are hidden until it opens, while elsewhere_1 counts as a table of its
  // own because its parent is not in this schema. There is no Sequences section, as the only
  // sequence lives in old, yet Extensions appears: extensions are listed whatever their schema.
  const all = ['Customer_orders', 'elsewhere_1', 'events', 'orders', 'words']
  expect(names()).toEqual([...all, 'Functions', 'Extensions'])
  expect(
    names({
      favorites: new Set(['public.words', 'old.orders']),
      expanded: new Set(['rel:public.events', 'sec:function']),
      kinds: new Set(['table', 'partitioned', 'function']),
    }),
  ).toEqual([
    ...['words', 'elsewhere_1', 'events', '  events_1', '  events_2', 'orders'],
    ...['Functions', '  order_total'],
  ])
})

test('a search ranks what it finds, and opens the sections that hold some of it', () => {
  expect(names({ search: ' ord ' })).toEqual([
    ...['orders', 'Customer_orders', 'words', 'Functions', '  order_total'],
  ])
  // A favourite comes before better matches: words has the lowest score of the three.
  expect(names({ search: 'ord', favorites: new Set(['public.words']) })[0]).toBe('words')
  // While searching, partitions stand at the first level like any table, and here they keep the
  // order of the fixture instead of being sorted by name.
  expect(names({ search: 'vent' })).toEqual(['events', 'events_2', 'events_1'])
})

test.each([
  ['ord', 'orders', 1697],
  ['ord', 'customer_orders', 1170],
  ['ord', 'words', 996],
  ['orders', 'Orders', 2500],
  ['co', 'customer_orders', 29], // the o of orders, since it begins a word
  ['co', 'customerOrders', 30],
  ['ou', 'customer_orders', undefined],
  ['ac', 'xa_c_a', 8], // the later a begins a word, but has no c behind it
])('"%s" in %s', (query, text, score) => {
  expect(fuzzyMatch(query, text)?.score).toBe(score)
})

test('the keys lead through the tree', () => {
  const open = rows({ expanded: new Set(['rel:public.events']) })
  const at = (name: string) => open.findIndex((row) => rowName(row) === name)
  const focus = (index: number) => ({ type: 'focus', index })
  // A focused index of -1 means that no row has the focus yet.
  const keyAction = (focused: number, key: string) => treeKeyAction(open, focused, key, canExpand)
  expect(keyAction(-1, 'ArrowUp')).toEqual(focus(open.length - 1))
  expect(keyAction(-1, 'ArrowDown')).toEqual(focus(0))
  expect(keyAction(open.length - 1, 'ArrowDown')).toEqual(focus(open.length - 1))
  // On a row that is already open, the right arrow moves to its first child. The left arrow goes
  // from a child to its parent, and on the open parent it asks to collapse.
  expect(keyAction(at('events'), 'ArrowRight')).toEqual(focus(at('events_1')))
  expect(keyAction(at('events_2'), 'ArrowLeft')).toEqual(focus(at('events')))
  const collapse = { type: 'collapse', key: 'rel:public.events' }
  expect(keyAction(at('events'), 'ArrowLeft')).toEqual(collapse)
  expect(keyAction(at('orders'), 'ArrowRight')).toBeUndefined()
  expect(keyAction(-1, 'Enter')).toEqual({ type: 'activate', index: 0 })
  // The search for a typed letter ignores case and starts after the focused row, hence events_1
  // and not events again. In the next line orders is the only name with an o in front, so the
  // search comes round to it.
  expect(typedRow(open, at('events'), 'E', rowName)).toBe(at('events_1'))
  expect(typedRow(open, at('orders'), 'o', rowName)).toBe(at('orders'))
})

test('5,000 tables are listed and searched in no time', () => {
  const tables = Array.from({ length: 5_000 }, (_, i) =>
    table(`customer_order_lines_${i % 977}_${i}`),
  )
  const large = { ...schema, tables }
  // Takes the fastest of five runs, since a pause for garbage collection or compilation can only
  // make a run slower. Processor time is measured, not time on the clock. The check of the length
  // makes sure that each search really found something.
  const milliseconds = (search: string) => {
    const times = Array.from({ length: 5 }, () => {
      const spent = processorTime()
      expect(buildEntityRows(large, { ...nothingChosen, search }).length).toBeGreaterThan(1)
      return spent()
    })
    return Math.min(...times)
  }
  for (const search of ['', 'c', 'cusord1']) expect(milliseconds(search)).toBeLessThan(100)
})
