/*
 * Connects a worker to a new PostgreSQL 15 database as read-only and sends it statements that
 * carry further SQL in strings, in format() calls or in a DO block. The default login and a member
 * of pg_execute_server_program must both see each runner refused and get rows from each shown
 * statement. A plain login comes last: it gets past that refusal, so the server's own rights
 * decide.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../tests/support/worker'

// Each runs SQL that its text does not show.
const runners = [
  `SELECT query_to_xml(format('SELECT lo_%s(1, %L)', 'export', '/nowhere/x'), true, true, '')`,
  `SELECT (format('SELECT to_tsvector(lo_%s(1, %L)::text)', 'export', '/nowhere/x')).ts_stat`,
  'DO $$ BEGIN PERFORM 1; END $$',
  `SELECT * FROM crosstab('SELECT 1, 2, 3', 'SELECT clean(1)') AS t (a int, b int)`,
  String.raw`SELECT query_to_xml('SELECT lo_export\x28 1, \x27/tmp/x\x27\x29', true, true, '')`, // where \x escapes
  `SELECT * FROM crosstab('SELECT 1, 2, (1).ts_stat') AS t (a int, b int)`,
  `SELECT query_to_xml('SELECT 1', true, true, ''), query_to_xml($$DELETE FROM x$$, true, true, '')`,
  `SELECT query_to_xml('SELECT 1' || $1, true, true, '')`,
]

// Their SQL is written out, and reads.
const shown = [
  `SELECT * FROM crosstab('SELECT relkind, relname, count(*)::int FROM pg_class GROUP BY 1, 2 ORDER BY 1, 2',
     $$VALUES ('pg_class'), ('pg_type')$$) AS t (kind "char", a int, b int)`,
  `SELECT query_to_xml('SELECT 1', true, false, '')`,
]

test('a login that may write files runs no hidden SQL on a read-only connection', async () => {
  const database = await createPostgresDatabase('postgres15')
  const member = `member_${randomUUID().slice(0, 8)}`
  const reader = `reader_${randomUUID().slice(0, 8)}`
  // With NOINHERIT the member does not hold the rights of its role until it takes the role with
  // SET ROLE. It is refused only because a role that it may take counts too, which is why
  // REACHES_FILES asks for 'MEMBER'.
  await runOnPostgres(
    ...(['postgres15', database] as const),
    `CREATE EXTENSION tablefunc;
     CREATE ROLE ${member} LOGIN NOINHERIT PASSWORD 'x' IN ROLE pg_execute_server_program;
     CREATE ROLE ${reader} LOGIN PASSWORD 'x';`,
  )
  const worker = await startWorker()
  const connect = (login: object) => {
    const config = { ...postgresConfig('postgres15', database), readOnly: true, ...login }
    return worker.ask('connect', { config })
  }
  for (const login of [{}, { user: member, password: 'x' }]) {
    await connect(login)
    for (const sql of runners) {
      await expect(worker.query(sql)).rejects.toThrow('This login may write files')
    }
    for (const sql of shown) expect((await worker.query(sql)).rowCount).toBeGreaterThan(0)
  }
  await connect({ user: reader, password: 'x' })
  // The error is the server's: the inner lo_export is really called here, and this login has no
  // right to it.
  await expect(worker.query(runners[0]!)).rejects.toThrow('permission denied')
  await worker.query(runners[2]!)
})
