// Servers with real trouble are diagnosed and mended, and one without any raises no alarm.
import pg from 'pg'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../../../tests/support/servers'
import { postgresConfig, startWorker, type TestWorker } from '../../../../../tests/support/worker'
import { openRows } from '../../../../shared/results/open-rows'
import { splitSqlStatements } from '../../../../shared/sql/split-statements'
import { leftUndone } from '../../fix/left-undone'
import { rowRecords } from '../../result/cell-values'
import type { FindingAction, HealthCheckResult } from '../../result/health-result'
import { beginChecks, type ReadForCheck } from '../pg-check'
import { withoutConflicts } from '../without-conflicts'
import { longSessions } from './long-sessions'
import { PG_CHECKS } from './pg-checks'

/**
 * One worker serves the whole file, and its connection is shared state: whatever a test connects
 * it to stays until the next `connect`.
 */
let worker: TestWorker
beforeAll(async () => void (worker = await startWorker()))
afterAll(() => worker.stop())

/**
 * Stands in for the reader that the checks get in the program. A check without a timeout of its
 * own gets 15 seconds; rows come back as records by column name, which is what `interpret`
 * expects.
 */
const read: ReadForCheck = async (sql, params = [], timeoutMs = 15_000) => {
  const answer = await worker.ask('sidebandQuery', { sql, params: [...params], timeoutMs })
  return rowRecords(openRows(answer.result))
}

/**
 * Begins a new run for each call, so nothing that an earlier run learned about the server is
 * carried over a fix. The id has to be a known one.
 */
async function check(id: string): Promise<HealthCheckResult> {
  return beginChecks(read)(PG_CHECKS.find((known) => known.id === id)!)
}

/** Each finding as its status and what it is about. */
async function found(id: string): Promise<string[]> {
  return (await check(id)).findings.map(({ status, title }) => `${status}: ${title}`)
}

/**
 * Asks the server whether the ground for a fix still holds. An action without a `reason` counts as
 * still valid; otherwise the first cell of the answer decides.
 */
async function isTrueStill({ reason }: FindingAction): Promise<unknown> {
  if (reason === undefined) return true
  const { result } = await worker.ask('sidebandQuery', { sql: reason })
  return openRows(result).rows[0]?.[0]
}

/**
 * Runs the fixes of a check until it has none left. A VACUUM may have to be repeated: sessions of other tests
 * on the same server can hold dead rows back for a while.
 */
async function mend(id: string): Promise<HealthCheckResult> {
  // `waitFor` calls this again whenever it throws, so each try makes one check and runs at most
  // one fix. A failed expectation is retried as well and shows up only after the timeout.
  return vi.waitFor(
    async () => {
      const result = await check(id)
      // A finding that has just a note, such as a part of a partitioned index, offers nothing to
      // run. If no others are left, the mending ends there and the result is returned with them.
      const fix = result.findings.find(({ action }) => action?.sql)?.action
      if (fix?.sql === undefined) return result
      expect(await isTrueStill(fix)).toBe(true)
      // Statements go one at a time, because PostgreSQL runs several in one string as a single
      // transaction, and VACUUM or CREATE INDEX CONCURRENTLY refuse to run inside one.
      for (const sql of splitSqlStatements(fix.sql, 'postgres')) {
        await worker.ask('sidebandQuery', { sql, isChange: true })
      }
      // Thrown even if the fix worked: the check at the start of the next try is what proves it.
      throw new Error(`After its fix ${id} still finds: ${result.findings[0]!.title}`)
    },
    { timeout: 100_000 },
  )
}

describe.each<PostgresServer>(['postgres15', 'postgres18'])('%s', (server) => {
  let database: string
  const onServer = (sql: string) => runOnPostgres(server, database, sql)

  // A new database for each test keeps tables and indexes apart. Roles, sessions and replication
  // slots belong to the whole server and are not separated by this.
  beforeEach(async () => {
    database = await createPostgresDatabase(server)
    await worker.ask('connect', { config: postgresConfig(server, database) })
  })

  test('finds the indexes that are too many, and drops them', async () => {
    // `partial` leaves rows out, `other` sorts the other way, and `twin` is a unique index beside
    // the one of the constraint: none of them may be reported. `short` is superfluous because its
    // column leads the index on (a, b).
    await onServer(`
      CREATE TABLE t (a int, b int, c text, UNIQUE (a, b));
      CREATE INDEX one ON t (c); CREATE INDEX "Two" ON t (c); CREATE INDEX partial ON t (c) WHERE a > 1;
      CREATE INDEX short ON t (a); CREATE INDEX other ON t (a DESC); CREATE UNIQUE INDEX twin ON t (a, b);
      CREATE TABLE parts (a int) PARTITION BY RANGE (a);
      CREATE TABLE part PARTITION OF parts FOR VALUES FROM (0) TO (10);
      CREATE INDEX parts_1 ON parts (a); CREATE INDEX parts_2 ON parts (a)`)
    // For the partitioned table the pair is reported once, at the parent. The matching indexes on
    // `part` cannot be dropped by themselves.
    expect(await found('idx-duplicate')).toEqual([
      'warn: public.parts_2 duplicates parts_1',
      'warn: public.one duplicates Two',
      'warn: public.short overlaps t_a_b_key',
    ])
    await mend('idx-duplicate')
    // The "C" collation puts capitals first whatever the locale of the server, hence 'Two' at the
    // front. The table `part` is left out, since the names of its indexes are made up by the
    // server.
    const names = await onServer(
      `SELECT string_agg(indexname, ' ' ORDER BY indexname COLLATE "C") names FROM pg_indexes WHERE schemaname = 'public' AND tablename <> 'part'`,
    )
    expect(names).toEqual([{ names: 'Two other partial parts_1 t_a_b_key twin' }])
  })

  test('does not ask to drop a part of an index that other partitions use', async () => {
    // `1 + i % 2` deals the rows out evenly, 100,000 to each partition.
    await onServer(`
      CREATE TABLE parts (day int, n int) PARTITION BY LIST (day);
      CREATE TABLE old PARTITION OF parts FOR VALUES IN (1);
      CREATE TABLE new PARTITION OF parts FOR VALUES IN (2);
      CREATE INDEX ON parts (n);
      INSERT INTO parts SELECT 1 + i % 2, i FROM generate_series(1, 200000) i`)
    // Nothing has been read yet, so both parts are warned of, in either order.
    expect(await found('idx-unused')).toEqual([
      expect.stringMatching(/^warn: public\.(old|new)_n_idx is never used/),
      expect.stringMatching(/^warn: public\.(old|new)_n_idx is never used/),
    ])
    // Without sequential scans the planner has to take the index on `new`. Its sibling on `old`
    // remains unused, but the finding falls to 'ok', because dropping the whole index would take
    // away the part in use. The scan counters arrive late, hence the polling.
    await onServer(`SET enable_seqscan = off; SELECT FROM new WHERE n = 5`)
    await expect.poll(() => found('idx-unused')).toEqual(['ok: public.old_n_idx is never used'])
  })

  test('tells an index that a failed build left behind from one that is being built', async () => {
    // Two equal rows make the unique build below fail, and a concurrent build that fails leaves
    // its invalid index in place. The error is expected and swallowed.
    await onServer(`CREATE TABLE t AS SELECT 1 a FROM generate_series(1, 2)`)
    await onServer(`CREATE UNIQUE INDEX CONCURRENTLY broken ON t (a)`).catch(() => {})
    expect(await found('idx-invalid')).toEqual(['crit: public.broken is invalid'])
    expect(await mend('idx-invalid')).toMatchObject({ status: 'ok' })

    const writer = new pg.Client({ ...servers[server], database })
    await writer.connect()
    onTestFinished(() => writer.end())
    await writer.query('BEGIN; INSERT INTO t VALUES (3)') // a build waits for it
    // Not awaited here: the build cannot end before the writer commits, and the commit comes
    // further down.
    const build = onServer(`CREATE INDEX CONCURRENTLY built ON t (a)`)
    const invalid = `SELECT FROM pg_index WHERE NOT indisvalid`
    // Without this wait the check could run before the index exists and find nothing for the wrong
    // reason. `broken` is already gone, so an invalid index can only be the new one.
    await vi.waitUntil(async () => (await onServer(invalid)).length > 0)
    expect(await found('idx-invalid')).toEqual([])
    await writer.query('COMMIT')
    // Fails the test if the build did not succeed after all.
    await build
  })

  test('finds foreign keys without an index, and builds it', async () => {
    // `child` has its columns in another order than the key and with names that need quotes. The
    // index on `covered` serves although its columns are swapped and it leaves out rows without a
    // value; the one on `partly` does not, as it misses rows that do refer to a parent.
    await onServer(`
      CREATE TABLE parent (a int, b int, PRIMARY KEY (a, b));
      CREATE TABLE child (x int, "the b" int, "the a" int, FOREIGN KEY ("the a", "the b") REFERENCES parent);
      CREATE TABLE covered (a int, b int, c int, FOREIGN KEY (a, b) REFERENCES parent);
      CREATE INDEX ON covered (b, a, c) WHERE a IS NOT NULL AND b IS NOT NULL;
      CREATE TABLE partly (a int, b int, gone bool, FOREIGN KEY (a, b) REFERENCES parent);
      CREATE INDEX ON partly (a, b) WHERE NOT gone;
      CREATE TABLE parts (a int, b int, FOREIGN KEY (a, b) REFERENCES parent) PARTITION BY RANGE (a);
      CREATE TABLE part PARTITION OF parts FOR VALUES FROM (0) TO (10)`)
    // `parts` is named but its partition is not: one index on the parent covers both.
    expect((await found('idx-fk')).sort()).toEqual([
      expect.stringContaining('public.child("the a", "the b") has no index'),
      expect.stringContaining('public.partly(a, b) has no index'),
      expect.stringContaining('public.parts(a, b) has no index'),
    ])
    // Kept before mending, because afterwards there are no findings to take the statements from.
    const fixes = (await check('idx-fk')).findings.map(({ action }) => action!.sql!)
    expect(await mend('idx-fk')).toMatchObject({ status: 'ok', summary: 'All FKs indexed' })
    // A second try after a lost answer builds no second index.
    for (const sql of fixes) await expect(onServer(sql)).rejects.toThrow('already exists')
  })

  test('finds dead rows and estimates the room they take', async () => {
    // Autovacuum is off for the table, or it could clear the dead rows before the check sees them.
    await onServer(`
      CREATE TABLE t (a int PRIMARY KEY, b text) WITH (autovacuum_enabled = off);
      INSERT INTO t SELECT i, repeat('x', 100) FROM generate_series(1, 600000) i`)
    const reader = new pg.Client({ ...servers[server], database })
    await reader.connect()
    // The SELECT is needed: a REPEATABLE READ transaction takes its snapshot with its first query,
    // not at BEGIN. Taken before the DELETE, it still sees all rows, so no vacuum can remove them.
    await reader.query('BEGIN ISOLATION LEVEL REPEATABLE READ; SELECT FROM t LIMIT 1')
    await onServer(`DELETE FROM t WHERE a % 10 > 0`)
    // Every tenth row stays, 60,000 of 600,000, which leaves 540,000 dead.
    expect(await found('maint-vacuum')).toEqual([
      'crit: public.t has 540,000 dead tuples (90%)',
      'warn: public.t statistics are stale',
    ])
    // This VACUUM succeeds but has to keep the dead rows. The evidence must then name what holds
    // them back, as another vacuum alone would not help.
    await onServer('VACUUM t')
    const [kept] = (await check('maint-vacuum')).findings
    expect(kept?.evidence).toContain('540,000 dead')
    expect(kept?.evidence).toContain('an open transaction')
    // Closing the connection ends the transaction and releases the snapshot. Before that, mending
    // could not succeed.
    await reader.end()
    expect(await mend('maint-vacuum')).toMatchObject({ status: 'ok' })
    // VACUUM has freed the room inside the table but not given it back: survivors are spread over
    // the pages, so nine tenths of the file stay empty. The same goes for the primary key below.
    expect(await found('maint-table-bloat')).toEqual([
      expect.stringMatching(/^warn: public\.t is about (89|90)% bloat/),
    ])
    expect(await found('maint-index-bloat')).toEqual([
      expect.stringMatching(/^warn: public\.t_pkey is about (89|90)% bloat/),
    ])
    expect(await mend('maint-index-bloat')).toMatchObject({ status: 'ok' })
    // Writes the table anew without the empty room; ANALYZE renews the statistics that the
    // estimate rests on.
    await onServer(`VACUUM FULL ANALYZE t`)
    expect(await check('maint-table-bloat')).toMatchObject({ status: 'ok' })
  })

  test('ends an idle transaction, and drops a slot that nobody reads', async () => {
    const idle = new pg.Client({ ...servers[server], database, application_name: 'forgotten' })
    await idle.connect()
    // Has to listen before the session is ended: a client of `pg` emits 'error' when it loses its
    // connection, and Node throws such an event if nobody listens.
    const ended = new Promise((resolve) => idle.on('error', resolve))
    await idle.query('BEGIN')
    // Slots are known across the whole server, so the name borrows the end of the database name.
    // The `true` below reserves WAL at once; otherwise an unused slot would hold none back.
    const slot = `slot_${database.slice(-8)}`
    await onServer(`SELECT pg_create_physical_replication_slot('${slot}', true)`)

    // The server is shared: there are sessions and slots of other tests.
    const inTime = { ...longSessions, params: [0, 0] }
    // With both limits at zero the session is found at once instead of after a minute.
    const sessions = await beginChecks(read)(inTime)
    // The evidence names the database, which tells this session from those of other tests.
    const session = sessions.findings.find(({ evidence }) => evidence.includes(database))
    expect(session).toMatchObject({ status: 'warn', title: expect.stringContaining('idle in') })
    const { findings } = await check('ov-slots')
    const unread = findings.find(({ id }) => id === `slot:${slot}`)
    expect(unread).toMatchObject({ title: `Slot ${slot} is inactive and retaining WAL` })
    for (const finding of [session, unread]) {
      await worker.ask('sidebandQuery', { sql: finding!.action!.sql!, isChange: true })
    }
    // Shows that the server ended the session, not merely that the statement ran.
    expect(String(await ended)).toMatch(/terminat/)
    expect(await onServer(`SELECT FROM pg_replication_slots WHERE slot_name = '${slot}'`)).toEqual(
      [],
    )
  })

  test('a fix whose reason is gone does nothing', async () => {
    const busy = new pg.Client({ ...servers[server], database })
    await busy.connect()
    await busy.query('BEGIN')
    const { findings } = await beginChecks(read)({ ...longSessions, params: [0, 0] })
    const { action } = findings.find(({ evidence }) => evidence.includes(database))!
    // Same pid and again idle in a transaction, but with a later state change, so the statement
    // prepared before must not hit it.
    await busy.query('COMMIT; BEGIN')
    const { result } = await worker.ask('sidebandQuery', { sql: action!.sql!, isChange: true })
    // Here the statement carries its own guard, and its answer says that it did nothing. The index
    // fixes below have a separate `reason` instead.
    expect(leftUndone(openRows(result))).toContain('Nothing was done')
    await busy.query('COMMIT')

    await onServer('CREATE TABLE t (a int); INSERT INTO t VALUES (1), (1)')
    await onServer('CREATE UNIQUE INDEX CONCURRENTLY broken ON t (a)').catch(() => {})
    const [broken] = (await check('idx-invalid')).findings
    expect(await isTrueStill(broken!.action!)).toBe(true)
    await onServer('DELETE FROM t')
    // With the rows gone the rebuild succeeds. The name is the same, but the index is valid now
    // and has another oid, so the ground for dropping it is gone.
    await onServer('REINDEX INDEX CONCURRENTLY broken')
    expect(await isTrueStill(broken!.action!)).toBe(false)

    // `broken` is on the same column and would otherwise count among the duplicates.
    await onServer('CREATE INDEX one ON t (a); CREATE INDEX two ON t (a); DROP INDEX broken')
    const [twin] = (await check('idx-duplicate')).findings
    // Whichever of the two was to be dropped, the fix must lapse: either its target is gone or it
    // is now the last one.
    await onServer('DROP INDEX one')
    expect(await isTrueStill(twin!.action!)).toBe(false)
    await busy.end()
  })

  test('what somebody else has mended meanwhile is not vacuumed, analyzed or indexed again', async () => {
    // `up` stays null in all rows of "Child", so the empty parent does not matter, yet the foreign
    // key still lacks an index.
    await onServer(`CREATE TABLE parent (id int PRIMARY KEY);
      CREATE TABLE "Child" (id int PRIMARY KEY, up int REFERENCES parent) WITH (autovacuum_enabled = off);
      INSERT INTO "Child" SELECT n FROM generate_series(1, 20000) n;
      CREATE TABLE roomy (id int PRIMARY KEY, note text) WITH (autovacuum_enabled = off);
      INSERT INTO roomy SELECT n, repeat('x', 50) FROM generate_series(1, 600000) n`)
    await onServer('DELETE FROM "Child" WHERE id % 3 = 0; DELETE FROM roomy WHERE id % 10 > 0')
    // Clears the dead rows of `roomy` but leaves its table and index nine tenths empty.
    await onServer('VACUUM ANALYZE roomy')
    await onServer('DELETE FROM roomy WHERE id = 10')
    const offered: FindingAction[] = []
    for (const { id } of PG_CHECKS.filter(({ tab }) => /^(indexes|maintenance)$/.test(tab))) {
      const actions = (await check(id)).findings.map(({ action }) => action!)
      // Findings that only carry a note have no statement to run and no ground to ask about.
      offered.push(...actions.filter(({ sql }) => sql !== undefined))
    }
    // Asks for the grounds of the same saved actions again, without running the checks anew.
    // Sorting makes the order of the checks irrelevant.
    const state = async () => {
      const all = offered.map(async (fix) => `${fix.label}: ${String(await isTrueStill(fix))}`)
      return (await Promise.all(all)).sort()
    }
    // In the order of `sort()`, where capitals come before small letters: 'REINDEX' precedes
    // 'Re-enable'.
    const labels = [
      ...['ANALYZE', 'Create index', 'REINDEX CONCURRENTLY', 'Re-enable autovacuum'],
      ...['VACUUM (ANALYZE)', 'VACUUM (ANALYZE)'],
    ]
    expect(await state()).toEqual(labels.map((label) => `${label}: true`))
    await onServer(
      'CREATE INDEX mine ON "Child" (up); ALTER TABLE roomy RESET (autovacuum_enabled)',
    )
    // VACUUM cannot share a string with other statements, so both get calls of their own. FULL
    // rebuilds the indexes along with the table, which settles the REINDEX as well.
    await onServer('VACUUM FULL roomy')
    await onServer('VACUUM ANALYZE "Child"')
    // Counts of dead rows and times of the last vacuum reach the statistics with a delay.
    await expect.poll(state).toEqual(labels.map((label) => `${label}: false`))
  })

  test('the last index of a column is never offered, whichever findings are followed', async () => {
    // Both indexes are unused and each duplicates the other. Two checks that chose different
    // victims would together strip the column of its last index.
    await onServer(`CREATE TABLE events (account int, at int);
      INSERT INTO events SELECT n, n FROM generate_series(1, 20000) n;
      CREATE INDEX first ON events (account); CREATE INDEX second ON events (account)`)
    await onServer('VACUUM ANALYZE events')
    const offered = async () => {
      const ids = ['idx-unused', 'idx-duplicate']
      const results = new Map<string, HealthCheckResult>()
      for (const id of ids) results.set(id, await check(id))
      // `withoutConflicts` needs the results of both checks at once to settle on one victim. The
      // ids come out in the order of the checks, the unused first.
      return Object.values(withoutConflicts(Object.fromEntries(results)))
        .flatMap(({ findings }) => findings)
        .flatMap(({ id, action }) => (action?.sql === undefined ? [] : id))
    }
    expect(await offered()).toEqual(['unused:public.second', 'dup:public.second'])

    // The planner may take either index, so the test looks up which one it was and expects the
    // other to be offered.
    await onServer('SELECT FROM events WHERE account = 3')
    const scans = `SELECT indexrelname AS name FROM pg_stat_user_indexes WHERE relname = 'events'`
    await vi.waitUntil(async () => (await onServer(`${scans} AND idx_scan > 0`)).length > 0)
    const [idle] = await onServer(`${scans} AND idx_scan = 0`)
    const name = String(idle!.name)
    expect(await offered()).toEqual([`unused:public.${name}`, `dup:public.${name}`])

    // Now the narrow index is in use but overlapped by `wide`, while `wide` is unused. Following
    // both findings would leave `account` without an index, so just one of them may remain.
    await onServer(`DROP INDEX ${name}; CREATE INDEX wide ON events (account, at)`)
    expect(await offered()).toEqual(['unused:public.wide'])
  })

  test('a healthy database raises no alarm', async () => {
    // The index on "order" is never scanned, but it serves the foreign key and must raise no
    // alarm.
    await onServer(`
      CREATE TABLE orders (id int PRIMARY KEY, customer text);
      CREATE TABLE items (id int PRIMARY KEY, "order" int REFERENCES orders);
      CREATE INDEX ON items ("order");
      INSERT INTO orders SELECT i, 'customer ' || i FROM generate_series(1, 50000) i;
      CREATE INDEX ON orders (customer);
      INSERT INTO items SELECT i, i FROM generate_series(1, 50000) i`)
    await onServer(`VACUUM ANALYZE`)
    // Gives the index on `customer` a scan, so that it does not count as unused.
    await onServer(`SELECT FROM orders WHERE customer = 'customer 3'`)
    // Nobody but its own session can mend a temporary table.
    const other = new pg.Client({ ...servers[server], database })
    await other.connect()
    onTestFinished(() => other.end())
    // Duplicate indexes and nearly 400,000 dead rows would alarm several checks if temporary
    // tables were not left out.
    await other.query(`CREATE TEMP TABLE passing AS SELECT i FROM generate_series(1, 400000) i`)
    await other.query(`CREATE INDEX ON passing (i); CREATE INDEX ON passing (i)`)
    await other.query(`DELETE FROM passing WHERE i > 9; ANALYZE passing`)
    // Checks with 'ov-' judge the whole server, where other tests leave sessions and slots.
    for (const { id } of PG_CHECKS.filter(({ id }) => !id.startsWith('ov-'))) {
      // The id is put into the compared object so that a failure tells which check it was.
      expect({ id, ...(await check(id)) }).toMatchObject({ id, status: 'ok' })
    }
  })

  test('a check that lacks a right says so instead of finding nothing', async () => {
    // Roles are shared by all databases of the server, so the name has to differ from test to
    // test.
    const user = `low_${database.slice(-8)}`
    await onServer(`CREATE ROLE ${user} LOGIN PASSWORD 'low';
      CREATE TABLE secret AS SELECT repeat('x', 200) FROM generate_series(1, 9000)`)
    await onServer(`VACUUM ANALYZE secret`)
    const config = postgresConfig(server, database, { user, password: 'low' })
    await worker.ask('connect', { config })
    const asked = vi.fn(read)
    // One run for all three checks, unlike `check`, which begins a new one each time. That is what
    // allows counting the questions below.
    const runCheck = beginChecks(asked)
    const ofSessions = PG_CHECKS.filter(({ readsSessions }) => readsSessions)
    for (const check of ofSessions) {
      expect(await runCheck(check)).toMatchObject({
        status: 'unknown',
        summary: 'needs pg_monitor',
      })
    }
    expect(ofSessions).toHaveLength(3)
    // The right is asked for once and remembered for the run. The checks' own queries are not sent
    // at all without it.
    expect(asked).toHaveBeenCalledOnce()
    const bloat = { status: 'unknown', summary: 'needs SELECT on tables' }
    // PostgreSQL hides the column statistics of tables that a role may not read, so there is
    // nothing to estimate from. An 'ok' would be misleading.
    expect(await check('maint-table-bloat')).toMatchObject(bloat)
    expect(await check('maint-wraparound')).toMatchObject({ status: 'ok' })

    // The server skips a table of another owner, and reports success.
    const vacuum = { sql: 'VACUUM (ANALYZE, VERBOSE) secret', isChange: true }
    const skipped = (await worker.ask('sidebandQuery', vacuum)).result
    expect(leftUndone(openRows(skipped))).toMatch(/left something undone: .*vacuum/)
    // The same statement by a role that may vacuum the table must leave nothing to report, which
    // shows that the message above came from the missing right.
    await worker.ask('connect', { config: postgresConfig(server, database) })
    const done = (await worker.ask('sidebandQuery', vacuum)).result
    expect(leftUndone(openRows(done))).toBeUndefined()
  })
})

const MEGABYTE = 1024 ** 2
/**
 * Powers of two, so the limit of 10 is 10,737,418,240 bytes: one byte less is still 'ok', while
 * exactly that many warn, even as text.
 */
const GIGABYTE = 1024 ** 3

// States that a test cannot bring about on a shared server. Large numbers arrive as text.
test.each<[id: string, row: Record<string, unknown>, status: string, words: string]>([
  ['ov-cache', { blks_hit: '500', blks_read: '499' }, 'ok', 'Too little traffic'],
  ['ov-cache', { blks_hit: '9896', blks_read: '104' }, 'warn', '99.0% hit'],
  ['ov-cache', { blks_hit: '8990', blks_read: '1010' }, 'crit', '89.9% hit'],
  ['ov-connections', { used: 77, max_conn: 100, reserved: 3 }, 'ok', '77 / 97 connections'],
  ['ov-connections', { used: 78, max_conn: 100, reserved: 3 }, 'warn', '78 / 97'],
  ['ov-connections', { used: 93, max_conn: 100, reserved: 3 }, 'crit', '93 / 97'],
  ['ov-sessions', { state: 'idle in transaction', age_s: 599 }, 'warn', '1 long'],
  ['ov-sessions', { state: 'idle in transaction (aborted)', age_s: 600 }, 'crit', '1 long'],
  ['ov-sessions', { state: 'active', age_s: 1799 }, 'warn', '1 long'],
  ['ov-slots', { active: true, retained_bytes: 10 * GIGABYTE - 1 }, 'ok', '1 slot(s), 0 issue(s)'],
  ['ov-slots', { active: true, retained_bytes: String(10 * GIGABYTE) }, 'warn', '1 issue(s)'],
  ['ov-slots', { active: false, retained_bytes: null }, 'warn', '1 issue(s)'],
  ['ov-slots', { active: false, wal_status: 'lost' }, 'crit', '1 issue(s)'],
  ['ov-replication', { state: 'streaming', replay_lag_s: 60 }, 'ok', '1 standby(s)'],
  ['ov-replication', { state: 'catchup', lag_bytes: null }, 'warn', '1 standby(s)'],
  ['ov-replication', { state: 'streaming', lag_bytes: 257 * MEGABYTE }, 'warn', '1 standby(s)'],
  ['ov-replication', { state: 'streaming', replay_lag_s: 601 }, 'crit', '1 standby(s)'],
  ['maint-wraparound', { xid_age: 299_999_999, freeze_max_age: '200000000' }, 'ok', 'xids to'],
  ['maint-wraparound', { xid_age: 300_000_000, freeze_max_age: '200000000' }, 'warn', 'xids to'],
  ['maint-wraparound', { xid_age: 1_610_612_736 }, 'crit', '536,870,912 xids to wraparound'],
  ['maint-autovacuum', { enabled: 'off', track_counts: 'off' }, 'crit', 'Autovacuum is off'],
  ['maint-autovacuum', { enabled: 'on', track_counts: 'off', running: 0 }, 'crit', 'On, 0/0'],
  [
    'maint-autovacuum',
    { enabled: 'on', track_counts: 'on', running: 3, max_workers: 3 },
    'warn',
    'On, 3/3',
  ],
  ['maint-autovacuum', { enabled: 'on', track_counts: 'on', running: null }, 'ok', 'hidden'],
])('%s judges %j', (id, row, status, words) => {
  // Goes straight to `interpret`, with no server and just the columns that matter. Judgement comes
  // before rounding: 9896 of 10,000 is 98.96%, a warning although it is shown as 99.0%. Reserved
  // connections are taken off first, 100 - 3 = 97. For wraparound, 2^31 - 1,610,612,736 leaves
  // 536,870,912.
  const result = PG_CHECKS.find((known) => known.id === id)!.interpret([row])
  expect(result).toMatchObject({ status, summary: expect.stringContaining(words) as string })
})

test('no password of a long session is shown', () => {
  // The line break before PASSWORD must not hide it from the redaction; in the result it has
  // become a space.
  const query = `ALTER ROLE app\nPASSWORD 'geheim'`
  const { findings } = longSessions.interpret([{ pid: 7, state: 'active', age_s: 400, query }])
  expect(findings[0]?.statement).toContain(`ALTER ROLE app PASSWORD '***'`)
})
