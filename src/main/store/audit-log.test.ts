/*
 * Drives the audit log through a store opened anew for each test, and judges it by what listing,
 * verifying and exporting return. Rows go in through append, which lays changes over one sample
 * row, or through recordAuditStatements, which first decides whether the connection is audited at
 * all. Some tests reach past the log into the database, to drop a trigger or the table or to
 * change a byte of the file, and then look at what the log makes of it. The last one replaces the
 * shared store, and afterEach closes the replacement.
 */
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { changeByte, fillAuditLog } from '../../../tests/support/long-audit-log'
import { openTestStore } from '../../../tests/support/store'
import type { AuditListOpts } from '../../shared/audit/audit-log'
import type { StatementOrigin } from '../session/statement-origin'
import { GENESIS_HASH } from './audit-chain'
import type { AuditInput } from './store'

let store: ReturnType<typeof openTestStore>

beforeEach(() => {
  for (const level of ['info', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  store = openTestStore()
})
afterEach(() => {
  store.close()
  vi.restoreAllMocks()
})

const DAY = 86_400_000
/**
 * Has no error, so a row made from it alone gets the outcome 'ok'.
 */
const row: AuditInput = {
  ts: 1_700_000_000_000,
  connectionId: 'c1',
  connectionName: 'Prod',
  dbUser: 'app',
  statement: 'DELETE FROM t',
  affectedRows: 3,
  durationMs: 12,
  source: 'editor',
}
const append = (change: Partial<AuditInput> = {}) => store.audit.appendAudit({ ...row, ...change })
const list = (options: Partial<AuditListOpts> = {}) =>
  store.audit.listAudit({ limit: 500, offset: 0, ...options })

test('each row is chained to the one before it, over what is really stored', async () => {
  const first = append()
  expect(first.prevHash).toBe(GENESIS_HASH)
  // SHA-256 of [1700000000000,"c1","Prod","app","DELETE FROM t","ok",null,3,12,"editor","000…"]
  expect(first.hash).toBe('e1fb79bf9e8b81706c698f954d8c94a20e08243e4a8f44dfd73a0059f0cf5364')
  // The statement holds half a surrogate pair, a null character and a password, and the error
  // holds a value. All are changed or kept before hashing, so the verification below fails if the
  // hash covers anything but the stored text.
  const second = append({
    statement: `SELECT 'half \uD83D a pair \0'; ALTER ROLE a PASSWORD 'hunter2'`,
    error: 'Key (a)=(secret) is not present',
    durationMs: 1.4,
  })
  expect(second.prevHash).toBe(first.hash)
  expect(await list()).toEqual([second, first])
  expect(JSON.stringify(await list())).not.toMatch(/hunter2|secret/)
  // An empty error text counts as none.
  expect(append({ error: '' })).toMatchObject({ outcome: 'ok', error: null })
  expect(await store.audit.verifyAudit()).toEqual({
    ok: true,
    checked: 3,
    badId: null,
    reason: null,
  })
})

test('a row can be neither changed nor removed, and one that was all the same is found', async () => {
  for (let i = 0; i < 4; i++) append()
  const { database, audit } = store
  expect(() => database.exec("UPDATE audit_log SET statement = ''")).toThrow(/append-only/)
  expect(() => database.exec('DELETE FROM audit_log')).toThrow(/append-only/)
  // With the trigger gone, row 2 can be deleted by hand. Row 3 still carries the hash of row 2,
  // and row 1 still exists, so the broken link is not taken for pruning. Row 1 alone was checked
  // by then.
  database.exec('DROP TRIGGER audit_log_no_delete; DELETE FROM audit_log WHERE id = 2')
  const reason = 'Row 3 does not link to row 1: a row before it was changed or removed.'
  expect(await audit.verifyAudit()).toEqual({ ok: false, checked: 1, badId: 3, reason })
})

// The last column is how many of the two statements are expected in the log. Redis stays out even
// when all connections are audited, because the engine is looked at before the tag and the
// setting.
test.each<[string, Partial<StatementOrigin>, boolean, number]>([
  ['a production connection', { tag: 'prod' }, false, 2],
  ['another connection', { tag: 'dev' }, false, 0],
  ['another connection, when all are audited', { tag: undefined }, true, 2],
  ['a Redis connection', { tag: 'prod', engine: 'redis' }, true, 0],
])('%s', async (_, change, auditAll, rows) => {
  const origin: StatementOrigin = {
    connectionId: 'c1',
    connectionName: 'Shop',
    user: 'me',
    engine: 'mysql',
    tag: undefined,
    ...change,
  }
  store.settings.setSetting('auditAllConnections', auditAll)
  const statements = [
    { sql: 'one', source: 'grid-commit' as const },
    { sql: 'two', source: 'grid-commit' as const },
  ]
  // Without an origin nothing is written, or the list below would hold more than two rows.
  store.audit.recordAuditStatements(undefined, statements)
  store.audit.recordAuditStatements(origin, statements)
  const listed = await list()
  expect(listed.map(({ statement }) => statement)).toEqual(['two', 'one'].slice(0, rows))
})

test('a row that cannot be written stops nobody', () => {
  const origin = {
    connectionId: 'c',
    connectionName: '',
    user: '',
    engine: 'mysql',
    tag: 'prod',
  } as const
  // The insert was prepared while the table was there, so the failure comes when the row is
  // written. The call must log it and not throw.
  store.database.exec('DROP TABLE audit_log')
  store.audit.recordAuditStatements(origin, [{ sql: 'one', source: 'editor' }])
  expect(console.error).toHaveBeenCalledWith(
    expect.stringContaining('audit write failed (non-fatal)'),
  )
})

test('filters find exactly what they say', async () => {
  append({ ts: 1, statement: '50% off' })
  append({ ts: 2, statement: '500 off', error: 'Timeout' })
  append({ ts: 3, connectionId: 'c2', dbUser: 'bob' })
  const ids = async (options: Partial<AuditListOpts>) => (await list(options)).map(({ id }) => id)
  // The percent sign is taken literally, or '500 off' would match as well. The spaces around the
  // text are cut off.
  expect(await ids({ text: ' 50% ' })).toEqual([1])
  expect(await ids({ text: 'timeout' })).toEqual([2])
  expect(await ids({ text: 'BOB' })).toEqual([3])
  // Row 2 has an error and row 3 another connection, which leaves row 1.
  expect(await ids({ outcome: 'ok', connectionId: 'c1' })).toEqual([1])
  // Rows 2 and 1 match, newest first, and the offset skips row 2.
  expect(await ids({ text: 'off', limit: 1, offset: 1 })).toEqual([1])
  // Both ends of the time range belong to it.
  expect(await ids({ from: 2, to: 3 })).toEqual([3, 2])
  expect(await ids({ limit: 1, offset: 1 })).toEqual([2])
})

test('what is too old goes with everything before it, and the rest still verifies', async () => {
  const now = Date.now()
  append({ ts: now })
  // The second row alone is older than the 90 days kept by default. Row 1 is recent but has a
  // lower id, so it must go too, or the chain would have a gap. That makes two removed rows.
  append({ ts: now - 91 * DAY })
  append({ ts: now })
  // Started before the pruning and awaited after it, to show that rows removed meanwhile do not
  // count as a broken chain.
  const verifying = store.audit.verifyAudit()
  expect(await store.audit.runAuditRetention()).toBe(2)
  expect(await list()).toMatchObject([{ id: 3 }])
  expect(await verifying).toMatchObject({ ok: true })
  // Row 3 still names the hash of the removed row 2. As the first row read, it is not compared
  // with a predecessor.
  expect(await store.audit.verifyAudit()).toMatchObject({ ok: true, checked: 1 })
  expect(await store.audit.runAuditRetention()).toBe(0)
  // The pruning has left the ban on deleting in force.
  expect(() => store.database.exec('DELETE FROM audit_log')).toThrow(/append-only/)
})

test('the log is exported oldest first, safe to open as a table', async () => {
  const path = join(dirname(store.file), 'audit')
  const filter = { connectionId: 'c1' }
  expect(await store.audit.exportAudit(path, { format: 'json', filter })).toBe(0)
  expect(readFileSync(path, 'utf8')).toBe('[]\n')
  // The minus sign could start a formula in a spreadsheet, so the CSV text below has an apostrophe
  // before it. The line break and the quotes force the cell into quotes, with the inner ones
  // doubled.
  const first = append({ statement: '-1\n"x"' })
  append({ connectionId: 'c2' })
  const third = append()
  expect(await store.audit.exportAudit(path, { format: 'json', filter })).toBe(2)
  // The export is put together in parts, yet must equal the whole list written at once. The
  // filtered row between the two is simply absent.
  expect(readFileSync(path, 'utf8')).toBe(`${JSON.stringify([first, third], null, 2)}\n`)
  await store.audit.exportAudit(path, { format: 'csv', filter })
  const lines =
    'id,time,connection,connection_id,user,source,outcome,affected_rows,duration_ms,statement,error,' +
    `prev_hash,hash\n1,2023-11-14T22:13:20.000Z,Prod,c1,app,editor,ok,3,12,"'-1\n""x""",,${GENESIS_HASH},`
  // Compares just the beginning, up to the comma before the first row's own hash.
  expect(readFileSync(path, 'utf8').slice(0, lines.length)).toBe(lines)
  await expect(store.audit.exportAudit('/nowhere/x', { format: 'csv', filter })).rejects.toThrow(
    /^The audit log was not exported completely: /,
  )
})

test('a long log is read in steps that miss no row, and one changed byte is found', async () => {
  const { database, file } = store
  const rows = 30_000
  // The last argument sets each row's time to its id, which is why the time range below can be
  // read as a range of ids.
  fillAuditLog(database, rows, (id) => id)
  const ids = async (options: Partial<AuditListOpts>) => (await list(options)).map(({ id }) => id)
  const path = join(dirname(file), 'audit.json')
  const filter = { connectionId: 'rare' }
  expect(await ids({ ...filter, offset: 1 })).toEqual([20_000, 10_000])
  expect(await ids({ from: 9_999, to: 10_001 })).toEqual([10_001, 10_000, 9_999])
  // With no filter and more than 5,000 rows, listing goes page by page. Skipping 24,000 from the
  // newest end passes ids 30,000 to 6,001, so the result runs from 6,000 down to 1,001.
  expect(await ids({ limit: 5_000, offset: 24_000 })).toEqual(
    Array.from({ length: 5_000 }, (_, position) => 6_000 - position),
  )
  expect(await store.audit.exportAudit(path, { format: 'json', filter })).toBe(3)
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual((await list(filter)).reverse())

  let turns = 0 // of other work, while a filter that finds nothing reads all of it
  let isSearching = true
  const search = list({ text: 'found nowhere' }).finally(() => (isSearching = false))
  // Each round is one turn of the event loop. If the search held the thread until its end, hardly
  // a turn would be counted.
  for (; isSearching; turns++) await setImmediate()
  expect([await search, turns > 2]).toEqual([[], true])
  expect(await store.audit.verifyAudit()).toMatchObject({ ok: true, checked: rows })

  const folder = dirname(file)
  // The file is changed behind SQLite's back, so it is closed first and opened again from the same
  // folder.
  database.close()
  changeByte(file, 'id = 4321')
  store = openTestStore({ folder })
  const reason = 'Row 4321 was modified after it was written.'
  expect(await store.audit.verifyAudit()).toEqual({
    ok: false,
    checked: 4_320,
    badId: 4_321,
    reason,
  })
})
