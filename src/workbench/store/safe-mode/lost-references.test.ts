import Database from 'better-sqlite3'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { startWorker, type TestWorker } from '../../../../tests/support/worker'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { clearedTables } from './lost-references'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-lost-'))
const workers: TestWorker[] = []
afterEach(() => vi.unstubAllGlobals())
afterAll(async () => {
  for (const worker of workers) await worker.stop()
  rmSync(folder, { recursive: true })
})

const create = `
  CREATE TABLE cust (id INTEGER PRIMARY KEY, name text);
  CREATE TABLE orders (id INTEGER PRIMARY KEY, cust int REFERENCES cust ON DELETE CASCADE);
  CREATE TABLE notes (id INTEGER PRIMARY KEY, cust int REFERENCES cust ON DELETE SET NULL);
  CREATE TABLE empty (id INTEGER PRIMARY KEY, cust int REFERENCES cust);
  INSERT INTO cust VALUES (1, 'a'); INSERT INTO orders VALUES (1, 1), (2, 1), (3, NULL);
  INSERT INTO notes VALUES (1, 1)`
const rebuild = `CREATE TABLE new_cust (id INTEGER PRIMARY KEY, name text NOT NULL);
  INSERT INTO new_cust SELECT * FROM cust; DROP TABLE "Cust"; ALTER TABLE new_cust RENAME TO cust`

async function open(name: string) {
  const database = join(folder, name)
  new Database(database).exec(create).close()
  const worker = await startWorker()
  workers.push(worker)
  const config: ConnectionConfig = {
    id: 'a',
    name: 'a',
    engine: 'sqlite',
    host: 'local',
    port: 1,
    user: '',
    password: '',
    ssl: false,
    readOnly: false,
    database,
  }
  const { connectionGen } = await worker.ask('connect', { config })
  const { session } = await openSessionStore({
    'vault.connectById': () => ({
      info: { serverVersion: '', engine: 'sqlite', connectionGen },
      config,
    }),
    'query.run': (sql: string, params?: unknown[], options?: object) =>
      worker.query(sql, { params, ...options }),
  })
  await session.getState().connectSaved('a')
  const count = async () =>
    (await worker.query('SELECT (SELECT count(cust) FROM orders), (SELECT count(cust) FROM notes)'))
      .rows[0]
  return { store: session.getState, worker, count }
}

test('a table that is built anew keeps the rows that refer to it, once the user was asked', async () => {
  const { store, worker, count } = await open('rebuilt.db')
  store().openSqlInNewTab(rebuild)
  await store().runQuery({ all: true })
  expect(store().prodGate?.lostReferences).toEqual([
    { table: 'notes', parent: 'cust', isParentKept: false, rows: 1, fate: 'changed' },
    { table: 'orders', parent: 'cust', isParentKept: false, rows: 2, fate: 'deleted' },
  ])
  store().confirmProdGate({ foreignKeysOff: true })
  await expect.poll(() => store().tabs.at(-1)?.queryLifecycle.phase).toBe('succeeded')
  expect(await count()).toEqual([2, 1])
  await expect(worker.query('INSERT INTO orders VALUES (9, 9)')).rejects.toThrow('FOREIGN KEY')
})

test('a notebook cell asks the same question in a tab, and only where rows are at stake', async () => {
  const { store, count } = await open('cells.db')
  const { addCell, runCell, setCellText, showNotebook, useNotebook } =
    await import('../workspace/use-notebook')
  showNotebook()
  const id = addCell('sql')
  setCellText(id, 'DROP TABLE cust')
  await runCell(id)
  await expect.poll(() => store().prodGate?.lostReferences).toHaveLength(2)
  store().cancelProdGate()
  expect(await count()).toEqual([2, 1])
  setCellText(id, 'DROP TABLE empty')
  const run = runCell(id)
  await expect.poll(() => store().prodGate).toMatchObject({ kind: 'external' }) // safe mode's own question
  store().confirmProdGate()
  await run
  expect(useNotebook.getState().cells[0]?.run).toMatchObject({ state: 'done' })
})

test('within a transaction foreign keys hold, and return after one that the script began', async () => {
  const { worker, count } = await open('open.db')
  await worker.query('BEGIN')
  const drop = () => worker.query('DROP TABLE cust', { foreignKeysOff: true })
  await expect(drop()).rejects.toThrow('Commit it or roll it back')
  await worker.query('COMMIT')
  await worker.query('BEGIN', { foreignKeysOff: true })
  await drop()
  await worker.ask('commitTxn', {})
  expect(await count()).toEqual([2, 1])
  expect((await worker.query('PRAGMA foreign_keys')).rows).toEqual([[1]])
})

test('a table that is emptied names the tables that lose rows with it', async () => {
  const { store, count } = await open('emptied.db')
  store().openSqlInNewTab('DELETE FROM "main"."cust";')
  await store().runQuery({ all: true })
  expect(store().prodGate?.lostReferences).toEqual([
    { table: 'notes', parent: 'cust', isParentKept: true, rows: 1, fate: 'changed' },
    { table: 'orders', parent: 'cust', isParentKept: true, rows: 2, fate: 'deleted' },
  ])
  expect(await count()).toEqual([2, 1])
})

test.each<[string, string[], string[]?]>([
  ['-- old\nDROP TABLE IF EXISTS main.[a b]; drop table "x""y"', ['a b', 'x"y']],
  ['PRAGMA foreign_keys = OFF; DROP TABLE a', []],
  ['BEGIN; PRAGMA foreign_keys = OFF; DROP TABLE a', ['a']],
  [`SELECT 'drop table a'; DROP VIEW b`, []],
  ['DELETE FROM a -- where\n; DELETE FROM b WHERE id = 1', [], ['a']],
])('%s', (sql, dropped, emptied = []) => {
  expect(clearedTables(sql, { isInTransaction: false })).toEqual({ dropped, emptied })
})
