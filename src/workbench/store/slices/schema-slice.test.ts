/*
 * Checks which schema is chosen at the start and how often the database is read afterwards. The
 * first tests call the choosing functions with made-up schemas. The others connect a store to a
 * bridge that records its calls, and compare the number and arguments of `conn.introspect` calls
 * before and after an action. Deleting the prepared answer leaves a call pending until the test
 * answers it by hand, which fixes the order of overlapping reads.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { openSessionStore, schemaOf } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

test.each([
  ['mysql', 'shop', 'shop'],
  ['mysql', '', ''],
  ['clickhouse', '', 'default'],
  ['duckdb', '/data/shop.duckdb', 'main'],
  ['postgres', 'shop', 'public'],
] as const)('%s connected to "%s" looks for tables in %s', async (engine, database, name) => {
  const { defaultSchemaName } = await import('../tables/default-schema-name')
  // `shop` is among the schemas in every case, yet PostgreSQL must give `public`: there the
  // database name does not name a schema.
  const schemas = ['accounts', 'default', 'main', 'public', 'shop'].map((name) => ({ name }))
  expect(defaultSchemaName({ schemas }, { engine, database } as ConnectionConfig)).toBe(name)
})

test('the list starts in a schema that has tables', async () => {
  const { schemaToStartIn } = await import('./schema-slice')
  const schemas = ['archive', 'public', 'sales'].map((name) => ({ name }))
  // Each name in `used` becomes one table in that schema; a schema not named there counts as
  // empty.
  const startIn = (path: string[], engine: string, ...used: string[]) => {
    const tables = used.map((schema) => ({ schema })) as SchemaInfo['tables']
    const config = { engine, database: 'public' } as ConnectionConfig
    return schemaToStartIn({ schemas, tables }, config, path)
  }
  const startOf = (engine: string, ...used: string[]) => startIn([], engine, ...used)
  expect(startOf('postgres', 'sales', 'public')).toBe('public')
  // `public` would be usual but has no tables, so the first schema with tables wins. With no
  // tables anywhere, as in the next line, `public` stays.
  expect(startOf('postgres', 'sales')).toBe('sales')
  expect(startOf('postgres')).toBe('public')
  // On MySQL the database connected to is kept even though only `sales` has tables.
  expect(startOf('mysql', 'sales')).toBe('public')
  // `sales` comes first in the path but is empty, so the search goes on to `public`.
  expect(startIn(['sales', 'public'], 'postgres', 'public')).toBe('public')
  expect(startIn(['sales', 'public'], 'postgres')).toBe('sales') // where the first table will be made
})

const column = (schema: string, name = 'id') => ({ schema, table: 't', name })

async function openDatabase() {
  // Columns are returned only for the schemas asked for, so a read of the objects alone brings
  // none, as `columnSchemas` is then missing.
  const store = await openSessionStore({
    'conn.introspect': ({ columnSchemas = [] }: { columnSchemas?: string[] }) => ({
      ...schemaOf('public', 'crm'),
      columns: columnSchemas.map((schema) => column(schema)),
    }),
  })
  await store.session.getState().connectSaved('a')
  const introspections = () => store.bridge.calls.filter(({ name }) => name === 'conn.introspect')
  return { ...store, introspections }
}

test('what is asked while a refresh runs is answered by one more', async () => {
  const { session, introspections } = await openDatabase()
  const before = introspections().length
  const { refreshSchema } = session.getState()
  // The first call starts a refresh at once. The other three find it running and share a single
  // following one, which makes two in all.
  await Promise.all([refreshSchema(), refreshSchema(), refreshSchema(), refreshSchema()])
  // Each refresh makes two calls, one for objects and one for columns. Those with `columnSchemas`
  // are left out, so one call remains per refresh.
  const objectLists = introspections()
    .slice(before)
    .filter(({ args }) => !(args[0] as { columnSchemas?: [] }).columnSchemas)
  expect(objectLists).toHaveLength(2)
  expect(session.getState().schemaLoading).toBe(false)
})

test('columns are read once for each schema, and stay through a refresh that began before', async () => {
  const { session, bridge, introspections } = await openDatabase()
  const introspect = bridge.answers['conn.introspect']!
  const before = introspections().length
  // Without a prepared answer, both reads of the refresh wait until they are answered below.
  delete bridge.answers['conn.introspect']
  const refresh = session.getState().refreshSchema()
  const objects = await bridge.held('conn.introspect')
  objects.answer(schemaOf('public', 'crm'))
  const columns = await bridge.held('conn.introspect')

  // From here new reads are answered at once, while the column read of the refresh is still held.
  // So `crm` is loaded in the middle of that refresh.
  bridge.answers['conn.introspect'] = introspect
  const { ensureSchemaColumns } = session.getState()
  await Promise.all([
    ensureSchemaColumns('crm'),
    ensureSchemaColumns('crm'),
    ensureSchemaColumns('x'),
  ])
  // Two calls belong to the refresh and one to `crm`, whose second request shares the first. `x`
  // is not a known schema and causes none.
  expect(introspections().length).toBe(before + 3)

  columns.answer({ ...schemaOf(), columns: [column('public', 'new')] })
  await refresh
  const { schema, columnSchemas } = session.getState()
  // The refresh had set out to read only `public`. It must replace that schema's columns and carry
  // over those of `crm`, which arrived meanwhile.
  expect([...columnSchemas]).toEqual(['public', 'crm'])
  expect(schema?.columns).toEqual([column('public', 'new'), column('crm')])
})

test('the first list is shown before its columns are read, and nobody reads those twice', async () => {
  const { session, bridge, introspections } = await openDatabase()
  // Disconnecting first matters: the objects are shown ahead of their columns only while the store
  // holds no schema.
  await session.getState().disconnect()
  const introspect = bridge.answers['conn.introspect']!
  const before = introspections().length
  delete bridge.answers['conn.introspect']
  const connected = session.getState().connectSaved('b')
  const objects = await bridge.held('conn.introspect')
  objects.answer(schemaOf('public'))
  const columns = await bridge.held('conn.introspect')
  expect(session.getState().schema?.schemas).toEqual([{ name: 'public' }])

  // The running load already reads the columns of `public`, so this waits for it instead of asking
  // again. That leaves two calls: objects and columns.
  const ensured = session.getState().ensureSchemaColumns('public')
  columns.answer({ ...schemaOf(), columns: [column('public')] })
  await ensured
  expect(session.getState().schema?.columns).toEqual([column('public')])
  await connected
  expect(introspections().length).toBe(before + 2)
  bridge.answers['conn.introspect'] = introspect
})

test('what a transaction is changing stays as it was known, and is read again after its end', async () => {
  const { session, bridge, introspections } = await openDatabase()
  const known = session.getState().schema?.columns
  const introspect = bridge.answers['conn.introspect']!
  // Every column read now reports `public.t` as locked and gives a different column for it. The
  // known column must be kept over this one.
  bridge.answers['conn.introspect'] = ({ columnSchemas }: { columnSchemas?: string[] }) => ({
    ...schemaOf('public', 'crm'),
    columns: [column('public', 'partly known')],
    ...(columnSchemas && { lockedTables: [{ schema: 'public', name: 't' }] }),
  })
  session.setState({ txnState: 'active' })
  await session.getState().refreshSchema()
  expect(session.getState().schema?.columns).toEqual(known)
  let asked = introspections().length
  // Ending the transaction starts the refresh within `setState` itself, so the call can be counted
  // without waiting.
  session.setState({ txnState: 'none' })
  expect(introspections()).toHaveLength(asked + 1)

  // While another session holds locks, the schema is read again after a while.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    // The refresh started by the end of the transaction is still running, so this one follows it.
    // Both meet the lock: the first sets a timer of 3,000 ms, the second replaces it with one of
    // 6,000 ms.
    await session.getState().refreshSchema()
    bridge.answers['conn.introspect'] = introspect
    asked = introspections().length
    // 10,000 ms is past the 6,000 ms timer. Only the object read is counted, since its column read
    // needs the answer first.
    vi.advanceTimersByTime(10_000)
    expect(introspections()).toHaveLength(asked + 1)
  } finally {
    vi.useRealTimers()
  }
})

test('after a change of a few tables only these are read, once the server shows them', async () => {
  const { session, bridge, introspections } = await openDatabase()
  // Gives the `tables` argument of each call. It is `undefined` for the object read and for the
  // column read of a full refresh, so a full refresh shows as two `undefined` entries.
  const asked = () => introspections().map(({ args }) => (args[0] as { tables?: [] }).tables)
  const { refreshSchema } = session.getState()
  const introspect = bridge.answers['conn.introspect']!
  const before = asked().length
  await refreshSchema(['t'])
  expect(asked().slice(before)).toEqual([['t']])

  // Requests during a refresh are read together, and everything is read when one of them wants that.
  await Promise.all([refreshSchema(['t']), refreshSchema(['u']), refreshSchema(['v'])])
  // `t` is read at once; `u` and `v` arrive during that read and are joined into one call.
  expect(asked().slice(before + 1)).toEqual([['t'], ['u', 'v']])
  await Promise.all([refreshSchema(['t']), refreshSchema(['u']), refreshSchema()])
  // The call without names turns the whole waiting refresh into a full one, so `u` is not read
  // apart.
  expect(asked().slice(before + 3)).toEqual([['t'], undefined, undefined])

  // A transaction shows its changes to no other session.
  session.setState({ txnState: 'active' })
  // Read at once and also noted, because the transaction is open. Its end reads `w` a second time,
  // and `x` waits for that read, which gives `w`, `w`, `x`.
  await refreshSchema(['w'])
  session.setState({ txnState: 'none' })
  await refreshSchema(['x'])
  expect(asked().slice(before + 6)).toEqual([['w'], ['w'], ['x']])

  // Only reads of single tables fail. The refresh must then fall back to a full one and leave no
  // error behind.
  bridge.answers['conn.introspect'] = (opts: { tables?: string[] }) => {
    if (opts.tables) throw new Error('The connection broke.')
    return introspect(opts as never)
  }
  await refreshSchema(['t'])
  expect(asked().slice(before + 9)).toEqual([['t'], undefined, undefined])
  expect(session.getState()).toMatchObject({ schemaLoading: false, schemaError: null })
})

test('the columns of several schemas are read in one question', async () => {
  const { session, bridge, introspections } = await openDatabase()
  const { ensureSchemaColumns } = session.getState()
  const others = { routines: [], sequences: [], types: [], extensions: [] }
  // Makes `crm` and `shop` known without their columns. A schema missing from the list would be
  // ignored by `ensureSchemaColumns`.
  session.setState({ schema: { ...schemaOf('public', 'crm', 'shop'), ...others } })
  const before = introspections().length
  // Both requests are made before the first one is sent, so they travel in one call with `objects:
  // false`.
  await Promise.all(['crm', 'shop'].map(ensureSchemaColumns))
  expect(bridge.calls.at(-1)?.args).toEqual([{ objects: false, columnSchemas: ['crm', 'shop'] }])
  expect(introspections().length).toBe(before + 1)
})
