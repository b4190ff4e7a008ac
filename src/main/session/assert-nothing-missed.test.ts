/*
 * Plays statements into one SessionMemory, hands what that kept to a second one, and checks which
 * statements assertNothingMissed then lets run. The helper uses up the first refusal, the one that
 * only tells what is gone, so that the tests see refusals caused by what a statement names. From
 * there one test lists statements that must pass, one pairs a loss with a later statement and the
 * expected verdict, and the last reads the advice in a refusal.
 */
import { expect, test, vi } from 'vitest'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import { assertNothingMissed } from './assert-nothing-missed'
import { SessionMemory } from './session-memory'

/** A session that took the place of one in which these ran, and whose user has read what is gone. */
async function successorOf(engine: ConnectionEngine, ran: readonly string[]) {
  const before = new SessionMemory(engine)
  const result = { columns: [], rows: [], rowCount: 0, durationMs: 0, txnState: 'none' }
  const reply = { kind: 'queryResult', id: '', result } as unknown as WorkerReply
  for (const sql of ran) before.noteAnswer({ kind: 'query', sql }, reply)
  const memory = new SessionMemory(engine, before)
  for (const possession of before.kept) memory.inherit(possession)
  // A DROP … IF EXISTS of a lost table would call `ask` and need a promise from it, which this
  // mock doesn't return. No case here gets that far.
  const send = (sql: string) => assertNothingMissed(memory, { kind: 'query', sql }, vi.fn())
  // This is refused with the list of losses when there are any, and the refusal is swallowed.
  // Without it the first statement of each test would be refused whatever it names.
  await send('SELECT 1').catch(() => {})
  return send
}

const held = ['CREATE TEMPORARY TABLE staging AS SELECT 1 AS id', 'INSERT INTO orders VALUES (1)']

test.each([
  ['postgres', [...held, 'SET search_path = sales']],
  ['mysql', [...held, 'SELECT max(id) INTO @top FROM orders', 'SET @rate = 5']],
  ['sqlite', [...held, 'PRAGMA foreign_keys = ON']],
] as const)('%s: ordinary statements run', async (engine, ran) => {
  const send = await successorOf(engine, ran)
  for (const sql of [
    'SELECT * FROM orders o JOIN customers c ON c.id = o.customer WHERE o.total > 5',
    'WITH late AS (SELECT * FROM orders) SELECT count(*) FROM late GROUP BY status',
    `INSERT INTO orders (id, status) VALUES (1, 'rate'), (2, 'me@top.example')`,
    `UPDATE orders SET status = 'staged', total = total * 1.5 WHERE id = 1`,
    'DELETE FROM staging_area',
    'DROP TABLE IF EXISTS old_staging',
    'CREATE TABLE stagings (id int PRIMARY KEY, name varchar(20))',
    'ALTER TABLE orders ADD top int',
    'CREATE TEMPORARY TABLE staging (id int)',
    ...['BEGIN', 'COMMIT', 'TRUNCATE orders', 'SELECT replace(status, 1, 2) FROM orders'],
  ]) {
    await send(sql)
  }
})

test.each<[ConnectionEngine, string, string, boolean]>([
  ['mysql', 'SELECT max(id) INTO @top FROM orders', 'UPDATE orders SET total = @top', true],
  ['mysql', 'SELECT max(id) INTO @top FROM orders', 'SET @top = @top + 1', true],
  ['mysql', 'SELECT max(id) INTO @top FROM orders', 'SET @top = 1', false],
  ['mysql', 'SELECT max(id) INTO @top FROM orders', 'SELECT min(id) INTO @`top` FROM a', false],
  ['mysql', `SET @'a b' = 1 + 1`, 'SELECT @`a b`', true],
  ['mysql', 'INSERT INTO a VALUES (1)', 'INSERT INTO b VALUES (LAST_INSERT_ID())', true],
  ['mysql', 'SELECT * FROM a', 'INSERT INTO b VALUES (LAST_INSERT_ID())', false],
  ['mysql', held[0]!, 'DELETE FROM shop . `staging`', true],
  ['postgres', held[0]!, 'DELETE FROM "public"."staging"', false],
  ['postgres', held[0]!, 'DELETE FROM pg_temp.staging', true],
  ['postgres', held[0]!, 'SELECT o.staging FROM orders o', false],
  ['postgres', held[0]!, 'DROP TABLE pg_temp.staging', false],
  ['postgres', held[0]!, 'DROP TABLE staging', true],
  ['sqlite', held[0]!, 'DELETE FROM [staging]', true],
  ['sqlite', held[0]!, 'DELETE FROM main.staging', false],
  ['duckdb', held[0]!, 'FROM main.staging', true],
])('%s: after the loss of %s, %s is refused: %s', async (engine, ran, sql, isRefused) => {
  const send = await successorOf(engine, [ran])
  const outcome = await send(sql).then(
    () => false,
    (error: Error) => error.message.includes('This statement names that'),
  )
  expect(outcome).toBe(isRefused)
})

test('nobody is told to insert a row again for its number', async () => {
  const send = await successorOf('mysql', ['INSERT INTO a VALUES (1)'])
  const refusal = await send('INSERT INTO b VALUES (LAST_INSERT_ID())').catch(String)
  expect(refusal).toContain('look whether its rows are there')
  // The refusal does contain "opened anew", so only the longer words tell the advice to make
  // something again apart from it.
  expect(refusal).not.toContain('anew first')
})
