import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { connect, createServer, type AddressInfo, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer as createTlsServer } from 'node:tls'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { servers } from '../../../tests/support/servers'
import { openTestStore } from '../../../tests/support/store'
import { startWorker, type TestWorker, WorkerRequestError } from '../../../tests/support/worker'
import { ConnectionConfig } from '../../shared/connections/connection-config'
import type { ConnectTestResult } from '../../shared/connections/connect-test'
import { workerFailure } from '../session/worker-failure'
import { createConnectionServices } from './create-connection-services'
import { runStagedTest, type TestedServer } from './staged-test'
import { testConnection } from './test-connection'

let worker: TestWorker
beforeAll(async () => {
  worker = await startWorker()
})
const store = openTestStore()
/**
 * Each host key is accepted, so the SSH cases do not wait for an answer.
 */
const connections = createConnectionServices({ ...store, askHostKey: async () => true })
/**
 * The spy still calls the real method, so tunnels are closed as usual while the ids are recorded.
 */
const closeTunnel = vi.spyOn(connections.tunnels, 'closeTunnel')
const standIns: Server[] = []
afterAll(async () => {
  for (const server of standIns) server.close()
  await worker.stop()
})

async function testConnect(config: ConnectionConfig): Promise<TestedServer> {
  return worker.ask('testConnect', { config }).catch((error: unknown) => {
    // An error that the worker sent as a reply goes through workerFailure first; others are thrown
    // on as they are.
    throw error instanceof WorkerRequestError ? workerFailure(error.reply) : error
  })
}

/**
 * The tunnel defaults to null, which means none; undefined would reach testConnection as "use the
 * saved one". With `connects` the login is tried before the other stages.
 */
function run(given: object, tunnel: unknown = null, connects = false): Promise<ConnectTestResult> {
  const callWorker = ({ config }: { config: ConnectionConfig }) => testConnect(config)
  // The stub reads only the config of a request, so its type is narrower than the real one and
  // needs the cast.
  const session = { callWorker: callWorker as never }
  const config = { id: 'a', name: 'a', ...given }
  return testConnection({ ...store, connections, session }, config, tunnel, connects)
}

/** The stages that were passed, the failed one in exclamation marks, then the cause. */
function summary(result: ConnectTestResult): string {
  // With dns passed, tcp failed and login never reached, the text is "dns !tcp! port-closed".
  // Skipped stages leave no trace, and a success ends without a cause.
  const stages = (result.stages ?? []).flatMap(({ id, status }) =>
    status === 'skipped' ? [] : status === 'ok' ? [id] : [`!${id}!`],
  )
  return [...stages, ...(result.ok ? [] : [result.diagnosis?.cause])].join(' ')
}

async function listen(server: Server): Promise<{ host: string; port: number }> {
  standIns.push(server)
  // A client that hangs up with the greeting unread resets the connection.
  server.on('connection', (socket: Socket) => socket.on('error', () => {}))
  // Port 0 lets the system choose a free port, which address() can tell only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return { host: '127.0.0.1', port: (server.address() as AddressInfo).port }
}

const postgres = { ...servers.postgres15, database: 'postgres' }
const withoutTls = { ...servers.postgres18, database: 'postgres' }
const mariadb = { engine: 'mysql', ...servers.mariadb }
const redis = { engine: 'redis', ...servers.redis }
const redisTls = { engine: 'redis', ...servers.redisTls }
const { privateKeyFile: privateKeyPath, ...sshServer } = servers.ssh
const ssh = { ...sshServer, privateKeyPath }
const { caFile } = servers.tls
/**
 * The table below is built while the module loads and spreads these addresses into its cases, so
 * the servers must listen by then; a beforeAll would come too late.
 */
const mailServer = await listen(
  createServer((socket) => socket.write('220 mail.example ready\r\n')),
)
/**
 * It accepts connections and never writes, so the TCP stage passes and the login gets no answer.
 */
const silentServer = await listen(createServer())

// An expected text starts with "tcp" when the host is an IP address, as there is no name to look
// up. Behind a tunnel "ssh" takes the place of "dns", because the name is resolved at the far end.
// A Redis socket starts at "login". An unknown database is found during the login, but the blame
// is moved to the database stage.
test.each<[string, object, object?]>([
  ['dns tcp login database', postgres],
  ['dns tcp tls login database', { ...postgres, ssl: true, tls: { caFile } }],
  ['dns tcp tls login database', { ...withoutTls, ssl: true, tls: { mode: 'prefer' } }],
  ['!dns! host-not-found', { ...postgres, host: 'nowhere.invalid' }],
  ['dns !tcp! port-closed', { ...postgres, port: 1 }],
  ['dns tcp !tls! certificate-untrusted', { ...postgres, ssl: true }],
  ['tcp !tls! certificate-name', { ...postgres, host: '127.0.0.1', ssl: true, tls: { caFile } }],
  ['dns tcp !tls! tls-unsupported', { ...withoutTls, ssl: true }],
  ['tcp !tls! wrong-service', { ...postgres, ...mailServer, ssl: true }],
  ['dns tcp !login! password-rejected', { ...postgres, password: 'wrong' }],
  ['dns tcp login !database! database-unknown', { ...postgres, database: 'nowhere' }],

  ['ssh tcp login database', postgres, ssh],
  ['ssh tcp tls login database', { ...postgres, ssl: true, tls: { caFile } }, ssh],
  ['!ssh! ssh-port-closed', postgres, { ...ssh, port: 1 }],
  ['!ssh! ssh-wrong-service', postgres, { ...ssh, port: servers.postgres15.port }],
  ['!ssh! ssh-login', postgres, { ...ssh, user: 'nobody' }],
  ['ssh !tcp! ssh-forward-refused', { ...postgres, port: 1 }, ssh],
  ['ssh !tcp! ssh-forward-host', { ...postgres, host: 'nowhere.invalid' }, ssh],

  ['tcp login database', mariadb],
  ['tcp login !database! database-unknown', { ...mariadb, database: 'nowhere' }],
  ['tcp !tls! tls-unsupported', { ...mariadb, ssl: true }],
  ['tcp tls login database', { ...mariadb, ssl: true, tls: { mode: 'prefer' } }],
  ['ssh tcp login database', mariadb, ssh],
  ['tcp !login! no-answer', { ...mariadb, port: servers.redis.port }],
  ['tcp login database', redis],
  ['ssh tcp login database', redis, ssh],
  ['dns tcp tls login database', { ...redisTls, ssl: true, tls: { caFile } }],
  ['tcp login !database! database-unknown', { ...redis, database: '99' }],
  ['tcp !login! no-answer', { ...redis, ...silentServer }],
  ['login !database! database-unknown', { ...redis, host: `unix:${redis.socket}`, database: '99' }],
  ['ssh tcp !login! password-rejected', { ...redis, password: 'wrong' }, ssh],
])('%s: %o', async (expected, config, tunnel = undefined) => {
  // A case without a third entry passes undefined, which run turns into null, so it has no tunnel.
  const result = await run(config, tunnel)
  expect(summary(result)).toBe(expected)
  // A connect logs in first, and finds the same cause afterwards.
  if (!result.ok) expect(summary(await run(config, tunnel, true))).toBe(expected)
  // A test that is not followed by a connect closes its tunnel id, and so does a failed one that
  // would have been.
  expect(closeTunnel).toHaveBeenLastCalledWith(expect.stringMatching(/^test:/))
})

const folder = mkdtempSync(join(tmpdir(), 'ketrel-files-'))
afterAll(() => rmSync(folder, { recursive: true }))
const notes = join(folder, 'notes.txt')
// The text has 12 characters, so the file holds 12,000 bytes: it is refused for its content, not
// for being empty or short.
writeFileSync(notes, 'no database '.repeat(1_000))

test.each([
  ['sqlite', '', 'file-missing'],
  ['sqlite', '/nowhere.db', 'file-missing'],
  ['sqlite', folder, 'file-no-database'],
  ['sqlite', notes, 'file-no-database'],
  ['duckdb', '/nowhere.duckdb', 'file-missing'],
  ['duckdb', folder, 'file-no-database'],
  ['duckdb', notes, 'file-no-database'],
])('%s “%s”: %s', async (engine, database, cause) => {
  const least = { id: 'a', name: 'a', host: 'local', port: 1, password: '' }
  const config = ConnectionConfig.parse({ ...least, engine, database })
  const { tunnels } = connections
  // A file engine has neither a tunnel nor a login stage, so the connect runs as the database
  // stage, the only one in the list.
  const test = { config, ssh: null, tunnels, tunnelId: 'test:file', connect: testConnect }
  expect(summary(await runStagedTest(test))).toBe(`!database! ${cause}`)
})

test('MySQL switches to TLS after its greeting', async () => {
  // Latin-1 keeps each character at one byte; UTF-8 would write \xff as two and change the length.
  const greeting = Buffer.from('\x0a8.4.0\0\x01\0\0\0saltsalt\0\xff\xff', 'latin1')
  // A MySQL packet starts with its length in three bytes, lowest first, and a sequence number. The
  // greeting has 22 bytes, so one byte is enough for the length.
  const header = Buffer.from([greeting.length, 0, 0, 0])
  const certificate = {
    key: readFileSync(servers.tls.keyFile),
    cert: readFileSync(servers.tls.certFile),
  }
  // The callback runs once the handshake is complete, so the TLS stage passes and the login is
  // what fails.
  const secured = await listen(createTlsServer(certificate, (socket) => socket.destroy()))
  const address = await listen(
    createServer((socket) => {
      socket.write(Buffer.concat([header, greeting]))
      // The client's request to switch is a 4-byte header with 32 bytes of payload, 36 in all.
      // Bytes after it in the same chunk already belong to the handshake, so they are written to
      // the TLS server before the pipes carry the rest.
      socket.once('data', (received) => {
        const requestLength = 36
        const behind = connect(secured).on('error', () => socket.destroy())
        behind.write(received.subarray(requestLength))
        socket.pipe(behind).pipe(socket)
      })
    }),
  )
  const config = { ...mariadb, ...address, ssl: true, tls: { mode: 'verify-ca', caFile } }
  expect(summary(await run(config))).toMatch(/^tcp tls !login!/)
})

// Both failures are thrown before runStagedTest is called, so the result has a message but neither
// stages nor a diagnosis.
test('what a test finds out before any stage', async () => {
  const noFile = { ...postgres, ssl: true, tls: { caFile: '/nowhere/ca' } }
  const message = expect.stringContaining('Could not read the TLS CA file /nowhere/ca')
  await expect(run(noFile, ssh)).resolves.toEqual({ ok: false, message })
  const cluster = { ...redis, host: 'cluster://a,b' }
  const refused = { ok: false, message: expect.stringContaining('Redis Cluster') }
  await expect(run(cluster, ssh)).resolves.toEqual(refused)
})

test('a connection that works but will not be opened says so', async () => {
  // The tag belongs to id 'a', which run gives to its connections. It stays in the shared store,
  // so a test added below would meet it too.
  store.settings.setSetting('connectionTags', { a: 'prod' })
  const result = await run({ ...postgres, ssl: true, tls: { mode: 'require' } })
  expect(result).toMatchObject({ ok: true, warning: { cause: 'tls-mode-refused', field: 'ssl' } })
})
