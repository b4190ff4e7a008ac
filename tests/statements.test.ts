// What the page sends to the database, and what the history and the audit log keep of it.

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { createPostgresDatabase, runOnPostgres } from './support/servers'
import { postgresConfig } from './support/worker'

/**
 * Only a type here: the object itself lives in the page. Functions given to `page.evaluate` run
 * there and cannot see the variables of this file, so SQL, configs and the connection's generation
 * are handed over as arguments.
 */
declare const ketrel: KetrelApi

let app: RunningApplication
let database: string
/**
 * Belongs to the latest `connect`, which overwrites it. Edit batches, Safe Runs and structure
 * changes send it along, so a test that connects again has to read it afterwards.
 */
let connectionGen: number

const connect = async (settings = {}) => {
  const config = postgresConfig('postgres18', database, settings)
  const connected = await app.page.evaluate((config) => ketrel.conn.connect(config), config)
  connectionGen = connected.connectionGen!
}
const run = (sql: string) => app.page.evaluate((sql) => ketrel.query.run(sql), sql)
/**
 * Turns a rejection into its text so that tests can match the message. A statement that succeeds
 * gives its result object instead, and the text match then fails.
 */
const refusal = (sql: string) =>
  app.page.evaluate((sql) => ketrel.query.run(sql).catch(String), sql)
/**
 * Asks the server from the test process, past the page's connection, so it sees only what was
 * committed. The order by id is needed because an UPDATE can change the order in which PostgreSQL
 * returns rows.
 */
const itemsOnServer = async () => {
  const rows = await runOnPostgres('postgres18', database, 'SELECT name FROM items ORDER BY id')
  return rows.map(({ name }) => name)
}
const audited = () =>
  app.page.evaluate(async () => {
    const rows = await ketrel.audit.list()
    return rows.map(({ source, statement, error, affectedRows }) => {
      // The third value is the error text if there is one, otherwise the number of affected rows.
      // Entries come newest first, which the `slice` calls and `[0]` below rely on.
      return [source, statement, error ?? affectedRows]
    })
  })

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  app = await startApplication()
  // Has to be set before the copy test, which expects the copy of `test` to carry the same tag.
  await app.page.evaluate(() => ketrel.settings.set({ connectionTags: { test: 'prod' } }))
})
afterAll(() => app.quit())

// The order matters: the table is rebuilt first, then a plain `connect()` replaces whatever the
// last test left, such as a read-only connection, and the history is emptied last. The audit log
// is not emptied, so it still holds the entries of earlier tests.
beforeEach(async () => {
  const items = `CREATE TABLE items (id int PRIMARY KEY, name text);
    INSERT INTO items VALUES (1, 'one'), (2, 'two'), (3, 'three')`
  await runOnPostgres('postgres18', database, `DROP TABLE IF EXISTS items; ${items}`)
  await connect()
  await app.page.evaluate(() => ketrel.history.clear())
})

test('a large result arrives whole, in order, and under its caps', async () => {
  // One row more than the cap of 10,000, so the result has to be cut and marked as truncated. The
  // texts are 0 to 299 characters long, and `é` takes two bytes in UTF-8, so a character split
  // between two pieces of data would show. Row 300 has an empty text, as 300 % 300 is 0.
  const sql = "SELECT i, repeat('é', i % 300) FROM generate_series(1, 10001) i"
  const { rows, truncated } = await run(sql)
  expect(rows).toEqual(Array.from({ length: 10_000 }, (_, i) => [i + 1, 'é'.repeat((i + 1) % 300)]))
  expect(truncated).toBe(true)
  const limited = (maxRows: number) =>
    app.page.evaluate(
      async ([sql, maxRows]) => {
        return (await ketrel.query.run(sql, undefined, { maxRows })).rows.length
      },
      [sql, maxRows] as const,
    )
  // A smaller limit is obeyed, a larger one does not lift the cap, and 2.5, not being a whole
  // number, is ignored in favour of the cap.
  expect([await limited(150), await limited(50_000), await limited(2.5)]).toEqual([
    ...[150, 10_000, 10_000],
  ])
})

test('statements of the user are recorded, with their rows or their error', async () => {
  await run('SELECT * FROM items')
  expect(await refusal('SELECT * FROM nothing')).toContain('relation "nothing" does not exist')
  // None of these three calls may leave an entry: neither the internal run, nor the run with a
  // parameter that fails, nor the sideband query.
  await app.page.evaluate(async () => {
    await ketrel.query.run('SELECT 1', undefined, { internal: true })
    // The server refuses this one. The page then puts the value into the text and sends it again.
    await ketrel.query.run('SELECT $1 IS NULL', [null]).catch(() => {})
    await ketrel.query.sideband('SELECT 2')
  })
  const history = await app.page.evaluate(() => ketrel.history.list())
  // `toMatchObject` wants arrays of equal length, so a third entry would fail here. The failed
  // statement is the newer one and stands first, with a null row count.
  expect(history).toMatchObject([
    { sql: 'SELECT * FROM nothing', connectionId: 'test', rowCount: null },
    { sql: 'SELECT * FROM items', connectionId: 'test', rowCount: 3, error: null },
  ])
  expect((await audited()).slice(0, 2)).toEqual([
    ['editor', 'SELECT * FROM nothing', expect.stringContaining('does not exist')],
    ['editor', 'SELECT * FROM items', 3],
  ])
  expect(await app.page.evaluate(() => ketrel.audit.verify())).toMatchObject({ ok: true })
})

test('edits are saved together, or not at all when a row has changed', async () => {
  // Each pair becomes one UPDATE whose WHERE holds the old name as `$1`. If the row has changed in
  // the meantime, the statement matches nothing, and that is how a conflict is noticed.
  const commit = (names: [old: string, changed: string][]) => {
    const updates = names.map((params) => ({
      sql: 'UPDATE items SET name = $2 WHERE name = $1',
      params,
      kind: 'update' as const,
    }))
    const request = { connectionGen, updates }
    return app.page.evaluate((request) => ketrel.query.commitEditBatch(request), request)
  }
  await expect(
    commit([
      ['one', 'ONE'],
      ['two', 'TWO'],
    ]),
  ).resolves.toEqual({ state: 'none', applied: 2 })
  // `three` still matches, but the first batch has turned `two` into `TWO`, so the update at index
  // 1 finds no row. The whole batch is then undone: `applied` is 0 and `three` keeps its name on
  // the server.
  await expect(
    commit([
      ['three', 'THREE'],
      ['two', 'zwei'],
    ]),
  ).resolves.toEqual({
    state: 'none',
    applied: 0,
    conflicts: [{ index: 1, reason: 'no-match' }],
  })
  expect(await itemsOnServer()).toEqual(['ONE', 'TWO', 'three'])
  // The second batch is missing: the page sends it once more to learn why, and that one counts.
  const outcomes = (await audited()).slice(0, 3).map(([source, , outcome]) => [source, outcome])
  // The newest three entries are the two updates of the first batch, one row each, and then the
  // failed SELECT of the test before. This test therefore needs that one to have run just ahead of
  // it.
  expect(outcomes).toEqual([
    ...[1, 2].map(() => ['grid-commit', 1]),
    ['editor', expect.stringContaining('does not exist')],
  ])
})

test('a Safe Run enters the history with what was kept of it', async () => {
  const outcome = await app.page.evaluate(async (connectionGen) => {
    const sql = `UPDATE items SET name = 'first' WHERE id = 1; DELETE FROM items WHERE id > 1`
    const { runId } = await ketrel.query.safeRun({ sql, connectionGen })
    // Takes back the last statement, the DELETE, so only the UPDATE is left to commit.
    const { report } = await ketrel.query.safeRunUndo({ runId })
    // Read while the run is still open: the history must stay empty until `safeRunFinish`.
    const before = await ketrel.history.list()
    await ketrel.query.safeRunFinish({ runId, action: 'commit' })
    return { left: report?.steps?.length, before }
  }, connectionGen)
  expect(outcome.before).toEqual([])
  expect(await itemsOnServer()).toEqual(['first', 'two', 'three'])
  const [entry] = await app.page.evaluate(() => ketrel.history.list())
  expect(entry).toMatchObject({ rowCount: 1, error: null })
  // The history entry starts with a comment line that counts the kept statements, here 1 of 2,
  // followed by the SQL that was kept. The audit log gets the UPDATE without that line.
  expect(entry?.sql).toMatch(/^-- Safe Run committed 1 of 2 statements \(1\)\nUPDATE items/)
  expect((await audited())[0]).toEqual(['safe-run', expect.stringMatching(/^UPDATE items/), 1])
})

test('EXPLAIN ANALYZE leaves the rows, and an open transaction can be taken back', async () => {
  const states = await app.page.evaluate(async () => {
    // PostgreSQL really executes a statement under EXPLAIN ANALYZE, so this DELETE has to be
    // rolled back. The next DELETE proves it: it still finds 3 rows.
    await ketrel.query.explain({ sql: 'DELETE FROM items', analyze: true })
    const begun = await ketrel.txn.begin()
    const { rowCount } = await ketrel.query.run('DELETE FROM items')
    return [begun, rowCount, await ketrel.txn.rollback()]
  })
  expect(states).toEqual(['active', 3, 'none'])
  expect(await itemsOnServer()).toHaveLength(3)
})

test('a read-only connection changes nothing, whatever the page asks', async () => {
  // Replaces the connection made in `beforeEach` and renews `connectionGen`, which is passed to
  // the page below.
  await connect({ readOnly: true })
  const refusals = await app.page.evaluate(async (connectionGen) => {
    const sql = 'DELETE FROM items'
    const attempts = [
      ketrel.query.run(sql),
      ketrel.query.run('SET default_transaction_read_only = off'),
      ketrel.query.explain({ sql, analyze: true }),
      ketrel.query.commitEditBatch({ connectionGen, updates: [{ sql }] }),
      ketrel.query.safeRun({ sql, connectionGen }),
      ketrel.structure.apply({ connectionGen, transactional: ['DROP TABLE items'] }),
      ketrel.compare.run({ connectionId: null, sql }),
    ]
    // The attempts run side by side, but `Promise.all` keeps their order, so each message can be
    // compared by position. An attempt that got through would show up as `done`.
    return Promise.all(attempts.map((attempt) => attempt.then(() => 'done', String)))
  }, connectionGen)
  expect(refusals).toEqual([
    expect.stringContaining('read-only transaction'),
    expect.stringContaining('Read-only connection: '),
    expect.stringContaining('EXPLAIN ANALYZE of a data-changing statement is not allowed'),
    expect.stringContaining('edits cannot be committed'),
    expect.stringContaining('Safe Run is not available'),
    expect.stringContaining('it cannot be changed'),
    expect.stringContaining('rejected: Compare runs one read-only statement'),
  ])
  expect(await itemsOnServer()).toHaveLength(3)
})

test('a copy of a connection is guarded like the connection itself, and connects', async () => {
  const { copy, saved, tag, rows, notSaved } = await app.page.evaluate(
    async (config) => {
      const copy = await ketrel.vault.duplicate('test')
      // Read after the copy is made, because the tag under the new id exists only from then on.
      const { connectionTags } = await ketrel.settings.get()
      await ketrel.vault.connectById(copy.id)
      const { rows } = await ketrel.query.run('SELECT count(*)::int FROM items')
      // This login fails, and the error is swallowed on purpose. What counts is that
      // `getConfig('wrong')` then gives null: a connection that never worked is not saved.
      await ketrel.conn.connect({ ...config, id: 'wrong', password: 'wrong' }).catch(() => {})
      const saved = await ketrel.vault.list()
      const notSaved = await ketrel.vault.getConfig('wrong')
      return { copy, saved, tag: connectionTags[copy.id], rows, notSaved }
    },
    postgresConfig('postgres18', database),
  )
  expect([copy.name, tag, rows, notSaved]).toEqual(['Test copy', 'prod', [[3]], null])
  // Searches for the quoted key, so neither the copy nor any entry of the list may hand a password
  // field to the page.
  expect(JSON.stringify([copy, saved])).not.toContain('"password"')
})
