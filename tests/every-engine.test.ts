// The same road on every engine, through the page and on real servers: from the connect to what the history
// and the audit log keep. Files are chosen as a user chooses them.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi, KetrelEvents } from '../src/shared/bridge/ketrel-api'
import type { ConnectionConfig } from '../src/shared/connections/connection-config'
import { startApplication, type RunningApplication } from './support/application'
import { chooseFile } from './support/choose-file'
import { createMariaDbDatabase, mysqlConfig } from './support/mariadb'
import { createPostgresDatabase, servers } from './support/servers'
import { shellScreen, type ShellScreen } from './support/shell-screen'
import { postgresConfig } from './support/worker'

/**
 * Both objects exist in the page, not in the test process, so these lines give types and nothing
 * more. Use the names only inside functions handed to page.evaluate; anywhere else they would fail
 * as undefined.
 */
declare const ketrel: KetrelApi
declare const ketrelEvents: KetrelEvents

/**
 * The application gets this directory as its HOME, so every run starts with empty settings, and
 * all files written here go when it is removed at the end.
 */
const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
const file = (name: string) => join(home, 'Documents', name)
/**
 * One application serves all tests, and they lean on each other's order. The SQLite road comes
 * last in its table and leaves a connected shop.db with three items, which the copy test then
 * copies and the drop test extends.
 */
let app: RunningApplication
let screen: ShellScreen

beforeAll(async () => {
  mkdirSync(join(home, 'Documents'))
  app = await startApplication(undefined, { HOME: home, XDG_CONFIG_HOME: join(home, '.config') })
  screen = await shellScreen(app.page)
  const { host, port, user, privateKeyFile: privateKeyPath } = servers.ssh
  // The function runs in the page and cannot reach variables of this process, so the server's
  // details travel as a serialised argument.
  await app.page.evaluate(
    async (tunnel) => {
      // A fresh home knows no host keys, so a tunnel would wait for an answer to this prompt. The
      // listener must therefore be there before the first connect.
      ketrelEvents.on('ketrel:ssh:hostKeyPrompt', ({ requestId }) => {
        void ketrel.conn.respondHostKey(requestId, true)
      })
      // The key tunnelled is the id that two of the roads give their connection; change one and
      // the other must follow. Auditing is switched on here because each road reads the audit log
      // at its end.
      await ketrel.settings.set({
        auditAllConnections: true,
        connectionSsh: { tunnelled: tunnel as never },
      })
    },
    { host, port, user, privateKeyPath },
  )
})
afterAll(async () => {
  // If the start fails, app is still unset, and a plain call here would hide the first error
  // behind a second one.
  await app?.quit()
  rmSync(home, { recursive: true, force: true })
})

/**
 * The request comes in as a promise that has been started but not awaited: it stays open until its
 * file dialog is answered, so awaiting it first would hang.
 */
const choosing = <Answer>(name: string, request: Promise<Answer>) =>
  chooseFile(app.page, file(name), request)

const postgres = async (server: 'postgres15' | 'postgres18', settings = {}) =>
  postgresConfig(server, await createPostgresDatabase(server), settings)

/**
 * The recursion has no end condition, so counting its rows goes on until it is interrupted. It
 * stands in for a sleep function, which SQLite's SQL does not have.
 */
const ENDLESS = 'WITH RECURSIVE n (x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n)'
/**
 * The configuration is a function because this table is built while the file loads, when app is
 * not yet set; each database is made only when its own test begins.
 */
const roads: [name: string, slow: string, config: () => Promise<ConnectionConfig>][] = [
  ['PostgreSQL 15', 'SELECT pg_sleep(60)', () => postgres('postgres15')],
  [
    'PostgreSQL 18 through a tunnel',
    'SELECT pg_sleep(60)',
    () => postgres('postgres18', { id: 'tunnelled' }),
  ],
  ['MariaDB', 'SELECT SLEEP(60)', async () => mysqlConfig(await createMariaDbDatabase())],
  [
    'MariaDB through a tunnel',
    'SELECT SLEEP(60)',
    async () => mysqlConfig(await createMariaDbDatabase(), { id: 'tunnelled' }),
  ],
  [
    'SQLite',
    `${ENDLESS} SELECT count(*) FROM n`,
    async () => {
      const created = app.page.evaluate(() => ketrel.conn.pickSqliteFile('create'))
      const database = (await choosing('shop.db', created)) ?? ''
      // The PostgreSQL helper merely supplies the common fields. The chosen path goes in as the
      // database, and id and engine are then overwritten.
      return { ...postgresConfig('postgres18', database), id: 'file', engine: 'sqlite' }
    },
  ],
]

test.each(roads)('%s', async (name, slow, configOf) => {
  const { page } = app
  const config = await configOf()
  const found = await page.evaluate(
    async ({ config, slow }) => {
      // The history outlives a connection, so without this the exact list compared at the end
      // would also hold the entries of the road before.
      await ketrel.history.clear()
      const { connectionGen = 0 } = await ketrel.conn.connect(config)
      const run = (sql: string) => ketrel.query.run(sql)
      await run('CREATE TABLE items (id int PRIMARY KEY, name varchar(20))')
      // The NULL is followed to the end: it must come back as null in the rows and as an empty
      // field in the CSV.
      await run(`INSERT INTO items VALUES (1, 'one'), (2, 'two'), (3, NULL)`)
      const rows = async () => (await run('SELECT id, name FROM items ORDER BY id')).rows

      // The handler is attached at once, so the rejection is not left unhandled while the loop
      // waits, and the error becomes plain text that can be passed out of the page.
      const endless = run(slow).catch(String)
      const pause = () => new Promise((goOn) => setTimeout(goOn, 1_000))
      // A cancel that comes before the statement has begun keeps it from starting, or the server ignores it.
      let cancelled: unknown
      while (cancelled === undefined) {
        await pause()
        await ketrel.query.cancel()
        // The pause resolves to undefined, which is how the loop tells the two apart. If a cancel
        // came too early, the pause wins after a second and another cancel is sent; once the
        // statement fails, its text ends the loop.
        cancelled = await Promise.race([endless, pause()])
      }

      const begun = await ketrel.txn.begin()
      const { rowCount } = await run('DELETE FROM items')
      // The array is filled in order, so the rollback runs after the delete has reported its 3
      // rows. It also brings back the rows that the edits below need.
      const transaction = [begun, rowCount, await ketrel.txn.rollback()]
      // Analysing runs the statement for real. The plan is not looked at here; what counts is that
      // all three rows are still there when they are read at the end.
      await ketrel.query.explain({ sql: 'DELETE FROM items', analyze: true })

      // The old name is part of the condition, so an update finds its row only if nobody has
      // changed it since. The pair [1, 'one'] fills $1 and $2 in that order.
      const save = (...names: [id: number, old: string][]) => {
        const sql = `UPDATE items SET name = 'new' WHERE id = $1 AND name = $2`
        const updates = names.map((params) => ({ sql, params, kind: 'update' as const }))
        return ketrel.query.commitEditBatch({ connectionGen, updates })
      }
      // The first batch turns row 1 into 'new'. In the second, row 2 would match, but row 1 is no
      // longer 'one', so entry 1 is a conflict. Nothing of that batch may stay: applied is 0 and
      // row 2 keeps 'two'.
      const edits = [await save([1, 'one']), await save([2, 'two'], [1, 'one'])]
      const { tables } = await ketrel.conn.introspect()
      const known = tables.some(({ name }) => name === 'items')
      return { cancelled, transaction, edits, rows: await rows(), known }
    },
    { config, slow },
  )
  // The cancel message is PostgreSQL's own wording, and it is expected from every engine, so
  // callers can recognise a cancel without knowing the server.
  expect(found).toEqual({
    cancelled: expect.stringContaining('canceling statement due to user request'),
    transaction: ['active', 3, 'none'],
    edits: [
      { state: 'none', applied: 1 },
      { state: 'none', applied: 0, conflicts: [{ index: 1, reason: 'no-match' }] },
    ],
    rows: [
      [1, 'new'],
      [2, 'two'],
      [3, null],
    ],
    known: true,
  })

  const exported = page.evaluate(() => {
    const sql = 'SELECT id, name FROM items ORDER BY id'
    return ketrel.export.save({ format: 'csv', defaultPath: 'items', columns: [], sql })
  })
  // The road's name is part of the file name, so no road can pass by reading the file of an
  // earlier one.
  const filePath = file(`${name}.csv`)
  expect(await choosing(`${name}.csv`, exported)).toMatchObject({ ok: true, filePath, rowCount: 3 })
  // The file starts with a byte order mark, and the NULL of row 3 leaves nothing after its comma.
  expect(readFileSync(filePath, 'utf8')).toBe('\ufeffid,name\n1,new\n2,two\n3,\n')

  // An entry with an error is shown by that error, any other by the first word of its SQL. The
  // audit log is not cleared as the history is, so the limit of 6 keeps the entries of earlier
  // roads out.
  const kept = await page.evaluate(async () => ({
    history: (await ketrel.history.list()).map(({ sql, error }) => error ?? sql.split(' ')[0]),
    audit: (await ketrel.audit.list({ limit: 6, offset: 0 })).map(({ source, outcome }) => {
      return `${source} ${outcome}`
    }),
    verified: await ketrel.audit.verify(),
  }))
  // Both lists run from the newest entry to the oldest, and their lengths must match too. The
  // history holds the five statements given to query.run; the explain and the edit batches add
  // nothing to it.
  expect(kept).toMatchObject({
    history: ['SELECT', 'DELETE', /user request/, 'INSERT', 'CREATE'].map((entry) =>
      expect.stringMatching(entry),
    ),
    // The edit that found no row has no entry: the page sends it again to learn why, and that attempt is
    // logged.
    audit: [
      ...['editor ok', 'grid-commit ok'],
      ...['editor ok', 'editor error', 'editor ok', 'editor ok'],
    ],
    verified: { ok: true },
  })
})

test('a SQLite database is copied, and the copy opened', async () => {
  const { page } = app
  // No source is named: the copy is made of the database that is connected, which is the one the
  // SQLite road left open.
  const copied = page.evaluate(() => ketrel.conn.sqliteBackupCopy())
  expect(await choosing('copy.db', copied)).toMatchObject({ filePath: file('copy.db') })
  const opened = page.evaluate(() => ketrel.conn.pickSqliteFile('open'))
  const copy = postgresConfig('postgres18', (await choosing('copy.db', opened)) ?? '')
  const { rows } = await page.evaluate(async (config) => {
    await ketrel.conn.connect({ ...config, engine: 'sqlite', readOnly: true })
    return ketrel.query.run('SELECT count(*) FROM items')
  }, copy)
  expect(rows).toEqual([[3]])
})

test('a file with a faulty row is not imported, and nothing is exported from elsewhere', async () => {
  const { page } = app
  writeFileSync(file('people.csv'), 'id,name\n1,Ann\ntwo,Bob\n')
  const picked = page.evaluate(() => ketrel.dataImport.pickFile())
  await choosing('people.csv', picked)
  const outcome = await page.evaluate(
    async ({ config, filePath }) => {
      const { connectionGen = 0 } = await ketrel.conn.connect(config)
      await ketrel.query.run('CREATE TABLE people (id int, name text)')
      const { csv } = await ketrel.dataImport.preview({ path: filePath, format: 'csv' })
      // The position in the list is the number of the source column: id takes column 0 and name
      // column 1.
      const columns = ['id', 'name'].map((target, source) => ({ target, source }))
      const target = { schema: 'public', table: 'people', columns }
      const job = {
        jobId: 'people',
        connectionGen,
        filePath,
        format: 'csv',
        csv,
        ...target,
      } as const
      const { ok, error } = await ketrel.dataImport.run(job)
      const { rows } = await ketrel.query.run('SELECT id FROM people')
      return { ok, row: error?.row, rows }
    },
    { config: await postgres('postgres18'), filePath: file('people.csv') },
  )
  expect(outcome).toEqual({ ok: false, row: 3, rows: [] })

  const exported = page.evaluate(() => {
    const sql = 'SELECT * FROM people'
    const request = { format: 'csv' as const, defaultPath: 'people', columns: [], sql }
    // The refusal arrives only after the connection has been changed, so it is turned into text
    // here and compared as an ordinary answer.
    return ketrel.export.save(request).catch(String)
  })
  // The dialog must be open before the connection changes. Otherwise the connect might overtake
  // the request, and the export would simply begin on the new connection.
  await screen.shows('listbox Files')
  const other = await postgres('postgres15', { id: 'other' })
  await page.evaluate((config) => ketrel.conn.connect(config), other)
  expect(await choosing('lost.csv', exported)).toContain('The connection was changed meanwhile')
})

test('data files are opened by pick and by drop', async () => {
  const { page } = app
  // This replaces the faulty file of the import test under the same name; the table people takes
  // its name from it.
  writeFileSync(file('people.csv'), 'id,name\n1,Ann\n2,Bob\n')
  writeFileSync(file('orders.json'), '[{"total": 7}]')
  const picked = page.evaluate(() => ketrel.conn.pickDataFiles())
  const { files = [] } = (await choosing('people.csv', picked)) ?? {}
  const config = { ...postgresConfig('postgres18', ''), id: 'duckdb-1', engine: 'duckdb' } as const
  const { rows } = await page.evaluate(
    async (config) => {
      await ketrel.conn.connect(config)
      return ketrel.query.run('SELECT name FROM people ORDER BY id')
    },
    { ...config, duckdb: { files } },
  )
  expect(rows).toEqual([['Ann'], ['Bob']])

  // Playwright's mouse cannot carry files from outside the page, so the drag is sent through the
  // DevTools protocol, with real paths.
  const devTools = await page.context().newCDPSession(page)
  const shop = new Database(file('shop.db'))
  shop.exec(`CREATE TABLE towns AS SELECT 'Ulm' AS name`)
  // The file is closed before it is dropped, so that this process holds no handle or lock on it
  // when the application opens it.
  shop.close()
  const dropped = [file('orders.json'), file('shop.db')]
  const data = { items: [], files: dropped, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await devTools.send('Input.dispatchDragEvent', { type, x: 500, y: 400, data })
  }
  const total = () =>
    page.evaluate(async () => {
      // A data file becomes a table under its own name, while a table inside a database file gets
      // that file's name in front. Each has one row, so joining them without a condition gives a
      // single row.
      const sql = 'SELECT total, name FROM orders, shop_towns'
      const { rows } = await ketrel.query.run(sql, undefined, { internal: true })
      return rows
    })
  // A drop returns nothing that could be awaited. Until both files are attached the query fails,
  // its error becomes text that does not match, and the poll goes on.
  await expect.poll(() => total().catch(String)).toEqual([[7, 'Ulm']])
})
