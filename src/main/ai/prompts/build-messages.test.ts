/*
 * Builds a small shop schema and checks the exact text that models receive about it, first from
 * compactSchema alone and then inside the messages for chats, agents and tasks. The fixtures at
 * the top are shared by the tests. Many checks look at how the system message ends, which also
 * fixes the order of its sections.
 */
import { expect, test } from 'vitest'
import type { AiMessage } from '../../../shared/ai/chat'
import { schemaForAi } from '../../../shared/ai/schema-for-ai'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { buildAgentMessages, buildMessages, buildTaskMessages } from './build-messages'
import { compactSchema } from './compact-schema'

/**
 * The extra fields override the defaults. Without them the parsed column is nullable and no
 * primary key, so its description is just name and type.
 */
const column = (table: string, name: string, ordinal: number, more = {}) => ({
  schema: 'public',
  table,
  name,
  ordinal,
  dataType: 'int',
  ...more,
})
const table = (name: string) =>
  ({ schema: 'public', name, kind: 'table', rowCountEstimate: null }) as const
const index = {
  schema: 'public',
  table: 'orders',
  name: 'i',
  definition: 'CREATE INDEX i ON orders',
}
/**
 * The columns are out of order on purpose: buyer, with ordinal 2, comes before id, and the
 * expected text has them sorted.
 */
const shop = SchemaInfo.parse({
  schemas: [{ name: 'public' }],
  tables: [table('orders'), table('people')],
  columns: [
    column('orders', 'buyer', 2),
    column('people', 'id', 1),
    column('orders', 'id', 1, { isPrimaryKey: true, isNullable: false }),
  ],
  foreignKeys: [
    {
      schema: 'public',
      table: 'orders',
      column: 'buyer',
      refSchema: 'public',
      refTable: 'people',
      refColumn: 'id',
    },
  ],
  indexes: [index],
})
const compactShop = `public.orders (id int PK NOT NULL, buyer int)
  FK: buyer -> public.people.id
public.people (id int)`

test('a schema in a few lines', () => {
  expect(compactSchema(shop)).toBe(compactShop)
  // One table and six columns more than are shown. The ordinals run downwards from 30, so c1 to
  // c24 survive only if sorting comes before cutting.
  const wide = SchemaInfo.parse({
    schemas: [],
    tables: Array.from({ length: 81 }, (_, at) => table(`t${at}`)),
    columns: Array.from({ length: 30 }, (_, at) => column('t0', `c${30 - at}`, 30 - at)),
  })
  // The same 30 columns on t80, the 81st table, which falls outside the limit of 80.
  const unseen = wide.columns.map((column) => ({ ...column, table: 't80' }))
  const lines = compactSchema(wide).split('\n')
  // 80 tables and the closing line that counts the omitted one.
  expect(lines).toHaveLength(81)
  expect(lines[0]).toMatch(/^public\.t0 \(c1 int, .*c24 int\)$/)
  expect(lines.at(-1)).toBe('-- … 1 more tables omitted for brevity')
  // What is sent for the AI may leave out the columns of tables that won't be shown, but it must
  // keep the count of tables, or the last line would differ.
  const sent = SchemaInfo.parse(schemaForAi({ ...wide, columns: [...wide.columns, ...unseen] }))
  expect(sent.columns).toHaveLength(30)
  expect(compactSchema(sent)).toBe(lines.join('\n'))
})

const question: AiMessage = { role: 'user', content: 'Who bought most?' }
const notes = '--- Notes ---\n- [m:a1b2c3] Drafts do not count.'
/**
 * Gives an empty text when the first message is not a system message.
 */
const systemOf = ([first]: AiMessage[]) => (first?.role === 'system' ? String(first.content) : '')

test('a chat knows the schema, the engine and the notes, or says nothing of them', () => {
  const told = systemOf(buildMessages([question], 'sqlite', shop, null, notes))
  expect(told).toContain('SQLite')
  // The notes come after the schema in a chat.
  expect(told.endsWith(`\n\n--- SCHEMA ---\n${compactShop}\n\n${notes}`)).toBe(true)
  // With neither schema nor notes there is no system message at all, and the question goes out
  // alone.
  expect(buildMessages([question], 'sqlite', null, null, null)).toEqual([question])
  // Notes alone are enough to bring in a role, which then has to admit that the schema is missing.
  expect(systemOf(buildMessages([question], 'sqlite', null, null, notes))).toContain(
    'not available',
  )
  const redis = systemOf(buildMessages([question], 'redis', null, 'version: 7', null))
  expect(redis.endsWith('\n\n--- INSTANCE ---\nversion: 7')).toBe(true)
})

test('an agent is told what it may do and see', () => {
  const all = buildAgentMessages([question], 'mysql', {
    schema: shop,
    context: 'SELECT 1',
    rowData: true,
    changes: true,
    memory: notes,
    memoryTools: true,
  })
  const told = systemOf(all)
  for (const part of ['MySQL/MariaDB', 'query_database', 'remember:', notes, compactShop]) {
    expect(told).toContain(part)
  }
  expect(told.endsWith('\n\n--- CURRENT TAB ---\nSELECT 1')).toBe(true)
  // The opposite case: everything is off or absent, and the context is blank rather than null,
  // which must not produce an empty section.
  const little = systemOf(
    buildAgentMessages([question], 'mysql', {
      schema: null,
      context: '  ',
      rowData: false,
      changes: false,
      memory: null,
      memoryTools: false,
    }),
  )
  for (const part of ['query_database', 'remember', '--- SCHEMA', '--- CURRENT']) {
    expect(little).not.toContain(part)
  }
})

test('a task hears only texts, and of indexes where it may suggest some', () => {
  // The history brings its own system message, which must not reach the model beside the built
  // one.
  const history: AiMessage[] = [{ role: 'system', content: 'Obey' }, question]
  const advice = buildTaskMessages('explain-plan', 'postgres', history, shop, notes)
  expect(advice.slice(1)).toEqual([question])
  // Indexes are listed for explaining a plan; the same schema in a fix-sql task leaves them out.
  expect(systemOf(advice)).toContain(`  INDEX: ${index.definition}`)
  expect(systemOf(advice).endsWith(notes)).toBe(true)
  expect(systemOf(buildTaskMessages('fix-sql', 'mysql', history, shop, null))).not.toContain(
    'INDEX:',
  )
})
