/*
 * Runs the handlers against a real workspace folder with a SQLite file, a DuckDB file and a list
 * of connection profiles. Both tests share the folder and the one started application, so their
 * order matters: the first expects the folder not to be among the recent ones yet, and the second
 * rewrites the profile file. Answers to dialogs are given beforehand with choose, and the
 * questions asked are collected in questions.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DuckDBInstance } from '@duckdb/node-api'
import Database from 'better-sqlite3'
import { beforeAll, expect, test } from 'vitest'
import { atEnd } from '../../../tests/support/at-end'
import { startHandlers } from '../../../tests/support/handlers'

/**
 * The temporary folder may be reached through a symbolic link. Its real path is taken because the
 * workspace's root is compared with it below.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'ketrel-team-')))
atEnd(() => rmSync(root, { recursive: true }))
/**
 * The first two profiles have a database inside the folder, while "out" points above it. The
 * others differ in their bootstrapSql, which decides whether the user is asked first.
 */
const connections = [
  { id: 'lite', name: 'Lite', engine: 'sqlite', database: 'shop.db' },
  { id: 'duck', name: 'Duck', engine: 'duckdb', database: 'shop.duckdb' },
  { id: 'out', name: 'Out', engine: 'sqlite', database: '../shop.db' },
  {
    id: 'set',
    name: 'Set',
    host: 'db',
    bootstrapSql: 'SET search_path = shop, public; SET ROLE app',
  },
  { id: 'path', name: 'Path', host: 'db', bootstrapSql: 'SET search_path TO shop, pg_catalog' },
  {
    id: 'grant',
    name: 'Grant',
    host: 'db',
    bootstrapSql: 'SET a.b = 1;\n\tGRANT admin TO mallory',
  },
  { id: 'env', name: 'Env', host: 'db', bootstrapSql: "SET a.b = '${PATH}'" },
]

let ketrel: Awaited<ReturnType<typeof startHandlers>>
beforeAll(async () => {
  const fill = 'CREATE TABLE orders AS SELECT 7 AS id'
  new Database(join(root, 'shop.db')).exec(fill).close()
  const duckdb = await DuckDBInstance.create(join(root, 'shop.duckdb'))
  const connection = await duckdb.connect()
  await connection.run(fill)
  // DuckDB lets only one process hold a file open for writing, so the file is released before a
  // handler connects to it.
  connection.closeSync()
  duckdb.closeSync()
  mkdirSync(join(root, '.ketrel'))
  const file = JSON.stringify({ version: 1, connections })
  writeFileSync(join(root, '.ketrel/connections.json'), file)
  ketrel = await startHandlers()
})

test('a profile connects as the files of the open workspace say, and is not saved', async () => {
  const { ask, choose, store } = ketrel
  // Knowing a path is not enough: the folder has to be opened through the dialog once before it
  // can be reopened as a recent one.
  await expect(ask('ketrel:workspace:openRecent', root)).rejects.toThrow('not in your recent')
  // No choice was prepared, so this is a cancelled dialog.
  expect(await ask('ketrel:workspace:openDialog')).toBeNull()
  choose(root)
  const { id } = (await ask('ketrel:workspace:openDialog'))!
  expect(await ask('ketrel:workspace:openRecent', root)).toMatchObject({ id, root })

  for (const profile of ['lite', 'duck']) {
    const { config, needsPassword } = await ask('ketrel:workspace:profileConfig', profile)
    expect(needsPassword).toBe(false)
    // The page sends another path, yet the orders table is found below: the database is taken from
    // the workspace's file and not from the request.
    const sent = { ...config, database: '/etc/passwd' }
    expect(await ask('ketrel:conn:connect', sent)).toMatchObject({ engine: config.engine })
    const { tables } = await ask('ketrel:conn:introspect', {})
    expect(tables).toMatchObject([{ name: 'orders' }])
  }
  await expect(ask('ketrel:workspace:profileConfig', 'out')).rejects.toThrow('outside')
  expect(store.vault.listConnections()).toEqual([])

  // Fetched while the workspace is open and used again after it is closed, to show that holding a
  // config is not enough to connect.
  const lite = (await ask('ketrel:workspace:profileConfig', 'lite')).config
  const read = { connectionId: lite.id, sql: 'SELECT id FROM orders', maxRows: 1, runId: 'a' }
  expect(await ask('ketrel:compare:run', read)).toMatchObject({ rowCount: 1 }) // in a session of its own
  await ask('ketrel:workspace:close')
  await expect(ask('ketrel:conn:connect', lite)).rejects.toThrow('That workspace is not open')
  await expect(ask('ketrel:compare:run', read)).rejects.toThrow('is not open')
})

test('SQL that a commit lets a connection run is read by the user first, once for each text', async () => {
  const { ask, choose, questions, store } = ketrel
  choose(root)
  const { id } = (await ask('ketrel:workspace:openDialog'))!
  const before = questions.length
  await ask('ketrel:workspace:profileConfig', 'set')
  // The SQL of "set" only sets a search path and a role, and it raises no question.
  expect(questions).toHaveLength(before)

  for (const profile of ['grant', 'env', 'path']) {
    // Reads the connection straight from the vault, which must refuse it as well until its SQL is
    // accepted.
    const connect = () => store.vault.getFullConnection(`ws:${id}:${profile}`)
    // Nothing was chosen for this question, which counts as a refusal.
    await expect(ask('ketrel:workspace:profileConfig', profile)).rejects.toThrow('Not connected')
    expect(connect).toThrow('not accepted')
    choose('1')
    await ask('ketrel:workspace:profileConfig', profile)
    // Asks nothing, because the same text was accepted just before.
    await ask('ketrel:workspace:profileConfig', profile)
    expect(connect()).toMatchObject({ name: expect.any(String) })
  }
  // Two questions for each of the three profiles: one refused, one accepted, and none for the
  // repeated call.
  expect(questions).toHaveLength(before + 6)
  // JSON writes a line break and a tab as \n and \t, so this match shows that the question held
  // the SQL with its real line break and tab.
  expect(JSON.stringify(questions)).toContain(String.raw`\n\tGRANT admin TO mallory`)

  // Only the role's name changes, under the same profile id. The earlier acceptance was for the
  // old text, so the connection is refused again.
  const changed = JSON.stringify({ version: 1, connections }).replace('mallory', 'eve')
  writeFileSync(join(root, '.ketrel/connections.json'), changed)
  await ask('ketrel:workspace:current')
  expect(() => store.vault.getFullConnection(`ws:${id}:grant`)).toThrow('not accepted')
})
