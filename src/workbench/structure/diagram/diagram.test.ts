// From the schema to the places of cards and edges. What is drawn of it is tried in the window.

import { expect, test } from 'vitest'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { cardHeight, edgeGeometry, intersects, nodeRect, type Point } from './card-geometry'
import { formatPositions, mergePositions, parseSavedPositions } from './card-positions'
import { buildErGraph, matchNodes, neighbourhood, type ErScope } from './er-graph'
import { layoutGraph } from './layout-graph'
import { toSvg } from './to-svg'
import { fitView, visibleNodeIds, zoomAt } from './view-transform'

/** Tables named "a" or "crm.a", each with an `id` and one column for each table that it refers to. */
function schemaOf(references: Record<string, readonly string[]>) {
  // Reversing puts the name first: "crm.a" gives a and crm, while "a" leaves the schema to its
  // default.
  const place = (id: string) => {
    const [name = '', schema = 'public'] = id.split('.').reverse()
    return { schema, name }
  }
  // Tables keep the order of the keys, which lets a test reach one by its index.
  const tables = Object.keys(references).map((id) => ({
    ...place(id),
    kind: 'table',
    rowCountEstimate: null,
  }))
  const column = { isPrimaryKey: false, dataType: 'integer' }
  return SchemaInfo.parse({
    schemas: [],
    tables,
    columns: Object.entries(references).flatMap(([id, others]) => {
      const { schema, name: table } = place(id)
      // A table b that refers to a gets id, a_id and note; `note` is there as a column that is no
      // key. The schema is not part of a_id, so one table should not refer to both "a" and
      // "crm.a". The foreign keys below build the same name again and have to match it.
      return ['id', ...others.map((other) => `${place(other).name}_id`), 'note'].map(
        (name, index) => ({
          ...column,
          schema,
          table,
          name,
          ordinal: index + 1,
          isPrimaryKey: name === 'id',
        }),
      )
    }),
    foreignKeys: Object.entries(references).flatMap(([id, others]) =>
      others.map((other) => ({
        schema: place(id).schema,
        table: place(id).name,
        column: `${place(other).name}_id`,
        refSchema: place(other).schema,
        refTable: place(other).name,
        refColumn: 'id',
      })),
    ),
  })
}

test.each<[string, ErScope, tables: string[], edges: string[]]>([
  ['one schema', { schema: 'public' }, ['a', 'b'], ['b→a']],
  ['chosen tables', { tables: ['public.a', 'crm.c'] }, ['a', 'c'], ['c→a']],
  ['no table', { tables: [] }, [], []],
  ['everything', {}, ['a', 'b', 'c'], ['b→a', 'c→a']],
])('%s', (_name, scope, tables, edges) => {
  // Each case builds its own schema, so the changes on the next two lines do not reach the others.
  // They turn `view` and `part` into a view and a partition, and no scope may show either, not
  // even the one for everything.
  const schema = schemaOf({ a: [], b: ['a'], 'crm.c': ['a'], view: [], part: [] })
  schema.tables[3]!.kind = 'view'
  schema.tables[4]!.partitionOf = { schema: 'public', name: 'a' }
  const graph = buildErGraph(schema, scope)
  expect(graph.nodes.map(({ name }) => name)).toEqual(tables)
  // Ids have the form schema.name, so the second piece is the table.
  const short = (id: string) => id.split('.')[1]
  expect(graph.edges.map(({ from, to }) => `${short(from)}→${short(to)}`)).toEqual(edges)
})

test('a key that leads out of the diagram is still shown as one', () => {
  const { nodes } = buildErGraph(schemaOf({ a: [], b: ['a'] }), { tables: ['public.b'] })
  expect(nodes[0]?.columns.filter(({ fk }) => fk).map(({ name }) => name)).toEqual(['a_id'])
  // The header is 28, a row 20 and the padding 6: three columns give 94, the two keys give 74, and
  // names alone leave the header.
  expect(['all', 'keys', 'none'].map((mode) => cardHeight(nodes[0]!, mode as never))).toEqual([
    ...[94, 74, 28],
  ])
  // Found through a column, with case and outer spaces ignored. The next line shows that the name
  // of a schema finds nothing, and neither does a blank search.
  expect([...matchNodes(nodes, ' A_ID ')]).toEqual(['public.b'])
  expect(matchNodes(nodes, 'public').size + matchNodes(nodes, ' ').size).toBe(0)
})

const layoutOf = (references: Record<string, readonly string[]>) => {
  const graph = buildErGraph(schemaOf(references), {})
  return { graph, positions: layoutGraph(graph, 'all') }
}

// The places follow from the card heights: 74 without a reference and 20 more for each one. Loners
// are 48 apart across and 32 down, so the ninth stands at y = 24 + 74 + 32 = 130. Linked tables
// stand 96 apart across and are centred on each other: heights of 74, 94 and 114 start at 44, 34
// and 24, all with their middle at 81. The last case puts the loner 64 below the group: 24 + 94 +
// 64 = 182.
test.each<[string, Record<string, string[]>, Record<string, Point>]>([
  [
    'tables without links stand in rows of eight',
    Object.fromEntries([...'abcdefghi'].map((name) => [name, []])),
    { a: { x: 24, y: 24 }, b: { x: 296, y: 24 }, i: { x: 24, y: 130 } },
  ],
  [
    'a table stands to the right of those it refers to',
    { a: ['b'], b: [], c: ['a', 'b'] },
    { b: { x: 24, y: 44 }, a: { x: 344, y: 34 }, c: { x: 664, y: 24 } },
  ],
  [
    'two that refer to each other stand side by side',
    { a: ['b'], b: ['a'] },
    { b: { x: 24, y: 24 }, a: { x: 344, y: 24 } },
  ],
  [
    'one that refers only to itself is a loner below the groups',
    { a: ['a'], b: ['c'], c: [] },
    { c: { x: 24, y: 34 }, b: { x: 344, y: 24 }, a: { x: 24, y: 182 } },
  ],
])('%s', (_name, references, expected) => {
  const { positions } = layoutOf(references)
  for (const [name, at] of Object.entries(expected)) {
    // The name is compared as well, so that a failure tells which table is misplaced.
    expect([name, positions.get(`public.${name}`)]).toEqual([name, at])
  }
})

test('in a large schema no two cards overlap, and the same cards stand in the same places', () => {
  const names = Array.from({ length: 400 }, (_, index) => `t${index}`)
  // Built by arithmetic, so each run gets the same graph. Every fifth table refers to nothing. The
  // others include awkward cases: t1 refers to itself, and t7 refers to t49 twice.
  const references = Object.fromEntries(
    names.map((name, index) => [
      name,
      index % 5 === 0 ? [] : [names[(index * 7) % 400]!, names[(index * index) % 97]!],
    ]),
  )
  const { graph, positions } = layoutOf(references)
  // The mode has to be the one that `layoutOf` used, or the heights would not fit the places.
  const rects = graph.nodes.map((node) => nodeRect(node, positions.get(node.id)!, 'all'))
  // Looks only at later cards: each pair is tested once, and no card against itself.
  const overlaps = rects.filter((one, index) =>
    rects.slice(index + 1).some((other) => intersects(one, other)),
  )
  expect(overlaps).toEqual([])
  // Reverses a copy; the edges keep their order.
  const shuffled = { ...graph, nodes: graph.nodes.toReversed() }
  expect(Object.fromEntries(layoutGraph(shuffled, 'all'))).toEqual(Object.fromEntries(positions))
})

test('edges leave and enter on the sides that face each other', () => {
  const { graph } = layoutOf({ a: [], b: ['a'] })
  const [a, b] = graph.nodes
  // Moves b, where the edge starts, while a stays at 0. The edge leaves at a_id, the second row:
  // 28 + 20 + 10 + 2 = 60. It enters at id, the first: 40.
  const path = (x: number) =>
    edgeGeometry(
      graph.edges[0]!,
      { node: b!, at: { x, y: 0 } },
      { node: a!, at: { x: 0, y: 0 } },
      'all',
    ).path
  // The gap is 320 - 224 = 96, and half of it, 48, is the bend at both ends.
  expect(path(320)).toBe('M 320 60 C 272 60, 272 40, 224 40')
  expect(path(-320)).toBe('M -96 60 C -48 60, -48 40, 0 40')
  // The cards overlap, so both ends use the right side, with a bend of 56 + 20 / 4 = 61.
  expect(path(100)).toBe('M 324 60 C 385 60, 285 40, 224 40') // round both
  expect([...neighbourhood(graph.edges, 'public.a')].sort()).toEqual(['public.a', 'public.b'])
})

test('a small diagram fits at its own size, and zooming keeps what is under the pointer', () => {
  // Centred without being enlarged: x = (400 - 100) / 2 - 10 = 140.
  expect(fitView({ x: 10, y: 0, w: 100, h: 50 }, 400, 300)).toEqual({ x: 140, y: 125, scale: 1 })
  expect(fitView({ x: 0, y: 0, w: 1e6, h: 50 }, 400, 300).scale).toBe(0.05)
  const view = zoomAt({ x: 30, y: 20, scale: 1 }, 130, 120, 2)
  // Turns the pointer back into a place in the diagram, which was 100,100 before the zoom as well.
  expect([(130 - view.x) / view.scale, (120 - view.y) / view.scale]).toEqual([100, 100])
  expect(zoomAt(view, 0, 0, 99).scale).toBe(2.5)

  const { graph, positions } = layoutOf({ a: [], b: [], c: [] })
  const window = { x: 0, y: 0, w: 100, h: 100 } // and 80 around it
  // The window and its margin reach to 180, and the second card starts at 296.
  expect([...visibleNodeIds(graph.nodes, positions, 'all', window)]).toEqual(['public.a'])
})

test('stored places come back, whatever else is in the store', () => {
  const saved = new Map([['public.a', { x: 1.5, y: -2 }]])
  expect(parseSavedPositions(formatPositions(saved))).toEqual(saved)
  // Several of these are valid JSON but hold no usable place: the array would give one for an id
  // of 0, and the last has a text as its x.
  for (const text of [null, '', 'x', '3', 'null', '[{"x":1,"y":2}]', '{"a":{"x":"1","y":2}}']) {
    expect(parseSavedPositions(text).size).toBe(0)
  }
  const automatic = new Map([['public.a', { x: 0, y: 0 }]])
  // The saved place wins over the automatic one, and an id that is no longer laid out is dropped.
  expect(mergePositions(automatic, new Map([...saved, ['gone', { x: 9, y: 9 }]]))).toEqual(saved)
})

test('names from the database stay text in an exported image', () => {
  const { graph, positions } = layoutOf({ '<script>"&': [], b: ['<script>"&'] })
  const color = 'rgb(0, 0, 0)'
  const colors = { background: color, card: color, header: color, outline: color }
  const words = { text: color, muted: color, accent: color, edge: color }
  const svg = toSvg(graph, positions, 'all', { ...colors, ...words }, 'Inter, "A"')
  // The closing tag ties this to the title of the card, as the column in b goes on with _id.
  expect(svg).toContain('>&lt;script&gt;&quot;&amp;</text>')
  expect(svg).toContain('font-family="Inter, &quot;A&quot;"')
  // The second card ends at 344 + 224 = 568 and the taller one at 24 + 94 = 118; a margin of 24
  // makes 592 by 142.
  expect(svg).toMatch(/^<svg [^>]+ width="592" height="142" viewBox="0 0 592 142"/)
})
