/*
 * Takes SELECT on one catalogue away from PUBLIC and checks, as a plain login, that the worker
 * still connects, lists tables, reads, and runs a Safe Run. The read-only connection comes first;
 * the second one may write, and its generation is passed on to the Safe Run.
 */
import { expect, test } from 'vitest'
import { createPostgresDatabase, runOnPostgres } from '../../../tests/support/servers'
import { postgresConfig, startWorker } from '../../../tests/support/worker'

test.each(['pg_stat_activity', 'pg_roles', 'pg_settings', 'pg_proc'])(
  'a login that may not read %s works, and read-only stays read-only',
  async (catalogue) => {
    const database = await createPostgresDatabase('postgres15')
    const user = `hidden_${crypto.randomUUID().slice(0, 8)}`
    await runOnPostgres(
      'postgres15',
      database,
      `CREATE ROLE ${user} LOGIN PASSWORD 'pw';
       CREATE TABLE items (id int PRIMARY KEY); INSERT INTO items SELECT generate_series(1, 3000);
       GRANT ALL ON items TO ${user};
       REVOKE SELECT ON ${catalogue} FROM PUBLIC`,
    )
    const worker = await startWorker()
    const login = { user, password: 'pw' }
    const config = postgresConfig('postgres15', database, login)
    await worker.ask('connect', { config: { ...config, readOnly: true } })
    // The text is the server's own for a write within a read-only transaction.
    await expect(worker.query('DELETE FROM items')).rejects.toThrow('read-only transaction')
    const { info } = await worker.ask('introspect', {})
    expect(info).toMatchObject({ tables: [{ name: 'items' }] })

    const { connectionGen } = await worker.ask('connect', { config })
    // The table has 3000 rows, so the read reaches its cap of 100 before the statement has
    // completed, and it calls a function.
    const { rows } = await worker.query('SELECT abs(id) FROM items', { maxRows: 100 })
    expect(rows).toHaveLength(100)
    await worker.ask('aiQuery', { sql: 'SELECT count(*) FROM items', reader: 'model' })
    const run = { sql: 'DELETE FROM items WHERE id = 1', connectionGen: connectionGen! }
    const { report } = await worker.ask('safeRunStart', run)
    expect(report).toMatchObject({ affected: 1 })
    await worker.ask('safeRunFinish', { runId: report.runId, action: 'rollback' })
  },
)
