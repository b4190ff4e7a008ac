/*
 * Runs the handlers against real database servers and checks what they refuse and what they write
 * down. The first test expects a read-only connection to reject changes that look like plain
 * reads. The second holds a connection halfway open, sends work meanwhile and then proves that
 * none of it reached the new database. The last runs the same statements on three engines and
 * compares history and audit log with the texts expected, in which values are filled in and
 * secrets replaced by their names.
 */
import { expect, test, vi } from 'vitest'
import { startHandlers } from '../../../tests/support/handlers'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import { clickhouseConfig } from '../../../tests/support/clickhouse'
import { mysqlConfig } from '../../../tests/support/mariadb'
import { openedRows } from '../../shared/results/open-rows'

test('nobody ends sessions or notifies listeners over a read-only connection', async () => {
  const database = await createPostgresDatabase('postgres18')
  const { ask } = await startHandlers()
  await ask('ketrel:conn:connect', { ...postgresConfig('postgres18', database), readOnly: true })
  for (const mode of ['terminate', 'cancel']) {
    // In form this is a SELECT, so it is the isChange flag that gets it refused. Were it let
    // through, it would hit the very session that runs it.
    const sql = `SELECT pg_${mode}_backend(pg_backend_pid())`
    const change = { sql, params: undefined, isChange: true }
    await expect(ask('ketrel:query:sideband', change)).rejects.toThrow('read-only')
  }
  const notification = { channel: 'orders', payload: 'hello' }
  await expect(ask('ketrel:pg:notify', notification)).rejects.toThrow('Read-only connection')
})

test('what is sent while another connection is being opened does not run there', async () => {
  const shop = await createPostgresDatabase('postgres18')
  const payroll = await createPostgresDatabase('postgres18')
  await runOnPostgres('postgres18', payroll, 'CREATE TABLE notes AS SELECT 1 AS id')
  // Holds the resolver of the pending host key question. It does nothing until askHostKey has been
  // called.
  let trust: (isTrusted: boolean) => void = () => {}
  const askHostKey = vi.fn(() => new Promise<boolean>((resolve) => (trust = resolve)))
  const { ask, store } = await startHandlers({ askHostKey })
  const { privateKeyFile: privateKeyPath, ...ssh } = servers.ssh
  store.settings.setSetting('connectionSsh', { payroll: { ...ssh, privateKeyPath } as never })
  const config = (id: string, database: string) => ({
    ...postgresConfig('postgres18', database),
    id,
  })
  // The first connection is complete, so there is a live one when the second begins to open.
  await ask('ketrel:conn:connect', config('shop', shop))
  const opening = ask('ketrel:conn:connect', config('payroll', payroll))
  // Without this wait trust could still be the empty function, and opening would then never
  // finish. It also makes sure that the statements are sent in the middle of opening.
  await vi.waitUntil(() => askHostKey.mock.calls.length > 0)

  const sql = 'DELETE FROM notes'
  const change = { sql, params: undefined, isChange: true }
  const read = { sql: 'TABLE notes', params: undefined }
  const ddl = { transactional: ['DROP TABLE notes'], concurrent: [], connectionGen: 1 }
  const sent = [
    ask('ketrel:query:sideband', change),
    ask('ketrel:query:sideband', read),
    ask('ketrel:query:run', { ...change, internal: false, maxRows: undefined } as never),
    ask('ketrel:structure:apply', ddl as never),
    ask('ketrel:conn:introspect', undefined),
    ask('ketrel:txn:begin'),
  ]
  // Collected before the connection opens, so that each rejection already has a listener and none
  // counts as unhandled.
  const outcomes = Promise.allSettled(sent)
  trust(true)
  await opening
  for (const outcome of await outcomes) {
    // Only a rejected outcome has a reason, so this also fails for a statement that succeeded.
    expect(outcome).toMatchObject({ reason: { message: expect.stringContaining('not sent') } })
  }
  // The table exists only in the second database. Its one row shows that neither the DELETE nor
  // the DROP ran there, and that the same read works once the connection is open.
  const { rows } = await ask('ketrel:query:sideband', read)
  expect(openedRows(rows)).toHaveLength(1)
})

const configs = {
  postgres: postgresConfig('postgres18', 'postgres'),
  mysql: mysqlConfig('mysql'),
  clickhouse: clickhouseConfig('default'),
}

test.each(['postgres', 'mysql', 'clickhouse'] as const)(
  'history and audit log on %s tell the values with which a statement ran, but no secret',
  async (engine) => {
    const { ask } = await startHandlers()
    await ask('ketrel:settings:set', { auditAllConnections: true })
    await ask('ketrel:conn:connect', configs[engine])
    const options = { internal: false, maxRows: undefined, auditSource: undefined }
    const run = (sql: string, params?: string[], secrets?: Record<string, string>) =>
      ask('ketrel:query:run', { sql, params, secrets, ...options })
    // The quoted '$1' has to stay as it is, and the value '$1' put in for $2 must not be filled in
    // again with 78.
    await run("SELECT '$1', $2 = 'a', 78 = $1", ['78', '$1'])
    // The secret occurs once in the text and once as a parameter; both places must be recorded as
    // :api_token, without quotes.
    await run("SELECT 'hunter2' = 'x', $1 = 'x'", ['hunter2'], { api_token: 'hunter2' })

    const entries = await ask('ketrel:history:list', {})
    const audited = await ask('ketrel:audit:list', {})
    // The latest statement comes first.
    const ran = ["SELECT :api_token = 'x', :api_token = 'x'", "SELECT '$1', '$1' = 'a', 78 = '78'"]
    expect(entries.map(({ sql }) => sql)).toEqual(ran)
    expect(audited.map(({ statement }) => statement)).toEqual(ran)

    // Servers quote what they could not find or read.
    await expect(run('SELECT hunter2', undefined, { api_token: 'hunter2' })).rejects.toThrow(
      'hunter2',
    )
    // The caller has just received the message with the value in it, while the recorded error must
    // have the name in its place.
    const [failed] = await ask('ketrel:history:list', {})
    expect(failed).toMatchObject({ error: expect.stringContaining(':api_token') as string })
    const long = 'Kq7x9'.repeat(30) // of which they quote the beginning
    const wrong = `SELECT 1 FRMO x WHERE y = '${long}'`
    await expect(run(wrong, undefined, { api_token: long })).rejects.toThrow()
    const records = [await ask('ketrel:history:list', {}), await ask('ketrel:audit:list', {})]
    // The lists still hold the earlier entries, so this covers all the runs above, in statements
    // and errors alike.
    expect(JSON.stringify(records)).not.toMatch(/hunter2|Kq7x/)
  },
)
