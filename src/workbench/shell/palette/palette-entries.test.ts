/*
 * Checks which entries the palette lists for a given session: their labels, order, keys and
 * details. Each test opens a store connected to the saved connection "a", pretends that it has a
 * certain engine, changes the state and lists the entries again. Nothing is rendered; the entries
 * are examined as plain data, and one is run directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'
import type { OsIndex, OsOverview } from '../../../shared/opensearch/records'
import { SchemaInfo } from '../../../shared/schema/schema-info'
import { rankItems } from './rank-items'

afterEach(() => vi.unstubAllGlobals())

async function openPalette(engine: 'postgres' | 'redis' | 'sqlite' | 'opensearch') {
  const { session } = await openSessionStore()
  const { paletteEntries } = await import('./palette-entries')
  const { usePanes } = await import('../../store/panes/use-panes')
  await session.getState().connectSaved('a')
  // Replaces the engine after connecting, so one saved connection can stand for all four engines.
  session.setState(({ activeConfig }) => ({ activeConfig: { ...activeConfig!, engine } }))
  // A function and not a list, so that every look at the entries sees the state as the test has
  // changed it by then.
  const entries = () => paletteEntries(session.getState())
  const labels = (group: string) =>
    entries().flatMap((entry) => (entry.group === group ? [entry.label] : []))
  const find = (id: string) => entries().find((entry) => entry.id === id)
  return { session, usePanes, entries, labels, find }
}

/**
 * Two tables share a name in different schemas, and −1 is an estimate for which no size may be
 * shown.
 */
const schema = SchemaInfo.parse({
  ...schemaOf('public', 'sales'),
  tables: [
    { schema: 'public', name: 'users', kind: 'table', rowCountEstimate: 1_500 },
    { schema: 'sales', name: 'users', kind: 'table', rowCountEstimate: -1 },
    { schema: 'public', name: 'events', kind: 'view', rowCountEstimate: 2_500_000 },
  ],
})

test('tables by the names that tell them apart, with their size, and those of the chosen schema first', async () => {
  const { session, entries, labels, find } = await openPalette('postgres')
  session.setState({ schema })
  // The schema lists sales.users second; it moves to the end because the others belong to the
  // chosen schema.
  expect(labels('Tables')).toEqual(['users', 'events', 'sales.users'])
  const sizeOf = (name: string) => find(`table:${name}`)?.meta
  expect([sizeOf('public.users'), sizeOf('sales.users')]).toEqual(['2k rows', undefined])
  expect(sizeOf('public.events')).toBe('2.5m rows')
  expect(labels('Actions')).not.toContain('Focus next pane') // nothing is split
  expect(rankItems('backup', entries())[0]?.label).toBe('Back up database…') // and not to restore it
})

test('the keys beside a tab are those that choose it', async () => {
  const { session, usePanes, find } = await openPalette('postgres')
  const [left, right] = ['a', 'b'].map((sql) => session.getState().openSqlInNewTab(sql))
  // The new tabs start at 2, behind a tab that was already there.
  expect([left, right].map((id) => find(`tab:${id}`)?.keys)).toEqual(['Ctrl+2', 'Ctrl+3'])
  usePanes.getState().splitRight(right)
  // After the split, the visible tabs are those of the right pane: the right tab is first among
  // them and the left one has no keys.
  expect([left, right].map((id) => find(`tab:${id}`)?.keys)).toEqual([undefined, 'Ctrl+1'])
})

test('an engine without SQL has one editor, its overview', async () => {
  const { session, labels } = await openPalette('redis')
  session.getState().openSqlInNewTab('select 1')
  session.setState({ schema })
  // The SQL tab opened above is left out, since such an engine lists only its visible tabs.
  expect(labels('Open tabs')).toEqual(['Overview'])
  expect(labels('Tables')).toEqual([])
  expect(labels('Actions')).toContain('Refresh')
  expect(labels('Actions')).not.toContain('Run query')
})

test('a cluster offers its indexes', async () => {
  const { session, find } = await openPalette('opensearch')
  // Just the fields that the entries read; the casts stand in for the rest.
  const indices = [{ index: 'logs', docsCount: 15_200 }] as OsIndex[]
  session.setState({ osOverview: { indices } as OsOverview })
  const logs = find('index:logs')
  expect(logs).toMatchObject({ group: 'Indexes', meta: '15k docs' })
  logs?.run()
  expect(session.getState().activeOsIndex).toBe('logs')
})

test('without a connection there are those to open, and an audience learns no address', async () => {
  const { session, entries, find } = await openPalette('postgres')
  expect([find('conn:a')?.meta, find('conn:b')?.meta]).toEqual(['connected', 'localhost:5432/b'])
  await session.getState().disconnect()
  // Without an engine, paletteEntries skips the tabs, tables and saved queries.
  expect(new Set(entries().map(({ group }) => group))).toEqual(new Set(['Actions', 'Connections']))
  expect(entries().map(({ id }) => id)).toContain('action:newConnection')
  await session.getState().updateSettings({ presentationMode: true })
  expect(find('conn:b')?.meta).not.toContain('localhost')
})
