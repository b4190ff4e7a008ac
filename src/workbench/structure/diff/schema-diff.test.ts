// What the script says where it cannot act, and that it never takes a gap for a difference.

import { expect, test } from 'vitest'
import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import { buildMigration } from './build-migration'
import { usesColumn } from './column-use'
import { computeDiff } from './compute-diff'
import { diffSummary } from './diff-summary'

/**
 * Builds small schemas from plain records and runs them through computeDiff, diffSummary and
 * buildMigration, so that most cases check the finished text and not the diff in between. schemaOf
 * fills in what a case leaves out, and compare returns the summary and the script together. The
 * last table of cases tests usesColumn alone, on expressions as PostgreSQL prints them.
 */
type Relation = Partial<SchemaTable> & { columns?: Partial<SchemaColumn>[] }

/**
 * The keys are the names of the relations. One without columns gets a single nullable integer
 * column 'id', whereas an empty list gives it none at all; the tests need both.
 */
function schemaOf(relations: Record<string, Relation>): SchemaInfo {
  const tables = Object.entries(relations).map(([name, { columns: _, ...table }]) => ({
    schema: 'public',
    name,
    kind: 'table' as const,
    rowCountEstimate: null,
    ...table,
  }))
  // Columns are found again by the table's name, so a case must not override the name that its key
  // gives.
  const columns = tables.flatMap(({ schema, name: table }) =>
    (relations[table]?.columns ?? [{}]).map((column, at) => ({
      schema,
      table,
      name: 'id',
      dataType: 'integer',
      ordinal: at + 1,
      isPrimaryKey: false,
      isNullable: true,
      hasDefault: false,
      ...column,
    })),
  )
  const others = {
    foreignKeys: [],
    constraints: [],
    routines: [],
    sequences: [],
    types: [],
    extensions: [],
  }
  // Only public is listed, even when a relation is put into another schema. The test of needed
  // schemas relies on this to have 'app' missing from the old side.
  return { schemas: [{ name: 'public' }], tables, columns, ...others }
}

function compare(from: SchemaInfo, to: SchemaInfo) {
  const diff = computeDiff(from, to)
  return { summary: diffSummary(diff), script: buildMigration(diff, from, to) }
}

// Each case holds its title, the old and the new relations, the summary and the script. In the
// partition case both t and p gain "a b", yet one ALTER is expected, since PostgreSQL passes a new
// column of the parent on to its partitions.
test.each<[string, Record<string, Relation>, Record<string, Relation>, string, string]>([
  [
    'nothing',
    { t: {} },
    { t: {} },
    'no changes in tables and columns',
    '-- no changes in tables and columns',
  ],
  [
    'NULL alone, which loses no data',
    { t: {} },
    { t: { columns: [{ isNullable: false }] } },
    '1 altered',
    'ALTER TABLE public.t ALTER COLUMN id SET NOT NULL;',
  ],
  [
    'a partition of a table that stays',
    { t: { kind: 'partitioned' }, p: { partitionOf: { schema: 'public', name: 't' } } },
    {
      t: { kind: 'partitioned', columns: [{}, { name: 'a b' }] },
      p: { partitionOf: { schema: 'public', name: 't' }, columns: [{}, { name: 'a b' }] },
    },
    '1 altered',
    'ALTER TABLE public.t ADD COLUMN "a b" integer;',
  ],
  [
    'a view whose column has a name of two lines',
    { v: { kind: 'view' } },
    { v: { kind: 'view', columns: [{}, { name: 'a\nDROP TABLE b' }] } },
    '1 altered',
    '-- view public.v changed (+a DROP TABLE b): re-create it from its new definition.',
  ],
  [
    'a column that cannot be written',
    { t: {} },
    { t: { columns: [{}, { name: 'place', dataType: 'geometry(Point,4326)' }] } },
    '1 altered',
    '-- public.t: could not generate column place ("geometry(Point,4326)" has an invalid modifier (Point,4326)).',
  ],
])('%s', (_, from, to, summary, script) => {
  // The script is compared as a whole, so a needless extra statement fails the case too.
  expect(compare(schemaOf(from), schemaOf(to))).toEqual({ summary, script })
})

test('a table that became a view is dropped, and what nobody can write is left to the user', () => {
  const parent = { schema: 'public', name: 'logs' }
  const from = schemaOf({
    a: {},
    b: {},
    v: { kind: 'matview' },
    logs: { kind: 'partitioned' },
    l1: { partitionOf: parent },
  })
  const to = schemaOf({
    a: { kind: 'view' },
    f: { kind: 'foreign' },
    p: { partitionOf: parent },
    empty: { columns: [] },
  })
  const { summary, script } = compare(from, to)
  // Added are p and empty as tables and f as other; dropped are b, logs and the view v; a changed
  // its kind. The partition l1 is not counted, because it goes with logs.
  expect(summary).toBe('+2 tables · +1 other · -2 tables · -1 view · 1 changed kind')
  // The first three lines are left out of the comparison. The order of the rest matters: table a
  // has to be gone before a view can take its name. No line drops l1, as dropping logs takes its
  // partitions along.
  expect(script.split('\n').slice(3)).toEqual([
    'DROP MATERIALIZED VIEW public.v;',
    'DROP TABLE public.a;',
    '-- foreign table public.f was added, but snapshots do not store its definition.',
    '-- Copy it from the source database (pg_get_viewdef / pg_dump -t) and create it here.',
    '-- public.p is a partition of public.logs: attach it with',
    '--   CREATE TABLE public.p PARTITION OF public.logs FOR VALUES …;  -- bounds are not in snapshots',
    '-- public.empty: no columns in the snapshot, cannot generate CREATE TABLE.',
    '-- view public.a was added, but snapshots do not store its definition.',
    '-- Copy it from the source database (pg_get_viewdef / pg_dump -t) and create it here.',
    'DROP TABLE public.b;',
    'DROP TABLE public.logs;',
  ])
})

test.each(['old', 'new'])(
  'a schema whose columns are missing on the %s side drops nothing',
  (side) => {
    const whole = schemaOf({ t: { columns: [{}, { name: 'b' }] }, gone: {}, changed: {} })
    // Keeps the relations but loses all columns, as after a failed load. Compared as it stands,
    // 'gone' and 'changed' would call for a DROP and the columns of t for an ALTER, in one
    // direction or the other.
    const unread = { ...schemaOf({ t: {}, changed: { kind: 'view' } }), columns: [] }
    const { summary, script } = side === 'old' ? compare(unread, whole) : compare(whole, unread)
    expect(script).toContain('-- Schema public was not compared')
    // Neither word may occur anywhere, not even within a comment.
    expect(script).not.toMatch(/DROP|ALTER/)
    expect(summary).toContain('1 schema not compared')
  },
)

test('says which schema and type the new columns need', () => {
  const mood = { schema: 'app', name: 'Mood', kind: 'enum' as const }
  const to = schemaOf({ t: { schema: 'app', columns: [{ dataType: 'app."Mood"[]' }] } })
  // The column has an array type, so the type is found only by its element. 'unused' is just as
  // new, but no column has it and it must not be listed.
  const { script } = compare(schemaOf({}), { ...to, types: [mood, { ...mood, name: 'unused' }] })
  expect(script).toContain('-- To be made before this runs: schema app, type app."Mood".\n')

  // Nothing in a snapshot links vector(3) to the extension, so any new extension is named with 'if
  // it is used'.
  const items = schemaOf({ t: { columns: [{ dataType: 'vector(3)' }] } })
  const vector = { name: 'vector', schema: 'public', version: '0.8' }
  const found = compare(schemaOf({}), { ...items, extensions: [vector] })
  expect(found.script).toContain(
    '-- To be made before this runs: extension vector if it is used.\n',
  )
})

// The server's own words. Columns may be called like types, functions and parts of dates.
const names = new Set(['price', 'date', 'now', 'time', 'zone', 'day', 'Full Name'])
// The same word must be told apart by its place: date is a column in 'date IS NULL' but a type
// after '::', day is a part of a date within EXTRACT, and 'price' in single quotes is mere text.
test.each([
  ['(price * (2)::numeric)', true],
  [`(("Full Name" || ' '::text))`, true],
  [`CASE WHEN (date IS NULL) THEN 0 ELSE 1 END`, true],
  [`'2026-01-01'::date`, false],
  ['now()', false],
  [`'2026-01-01 00:00:00'::timestamp(3) without time zone`, false],
  [`EXTRACT(day FROM CURRENT_DATE)`, false],
  [`'price'::text`, false],
])('%s uses a column: %s', (expression, uses) => {
  expect(usesColumn(expression, names)).toBe(uses)
})
