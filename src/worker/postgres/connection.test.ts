/*
 * Tests how the sessions of a connection survive, or are given up, when the network or the server
 * fails them. They talk to a real PostgreSQL server through a TCP proxy in this process, which can
 * delay new sockets or stop forwarding without closing any, so that the client hears neither an
 * error nor an end. Each test gets its own proxy. Proxies and connections are collected in two
 * shared arrays, which are emptied after every test. Shortened time limits make a pause of 150 ms
 * long enough for a session to count as idle.
 */
import { connect, createServer, type Server, type Socket } from 'node:net'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createPostgresDatabase, runOnPostgres, servers } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { PostgresConnection } from './connection'
import { PgListener } from './listener'
import { PostgresDriver } from './postgres-driver'
import type { PostgresSession } from './session'

const QUICK = {
  idleProbeAfterMs: 100,
  probeTimeoutMs: 2_000,
  closeTimeoutMs: 2_000,
  cancelTimeoutMs: 2_000,
}

const proxies: Server[] = []
const connections: PostgresConnection[] = []

afterEach(async () => {
  // Connections go first, while the proxies still accept sockets: disconnecting a busy session
  // sends a cancel, and that needs a new socket through the proxy.
  await Promise.all(connections.splice(0).map((connection) => connection.disconnect()))
  for (const proxy of proxies.splice(0)) proxy.close()
})

/** A connection whose network can fall silent without closing, as after a laptop was asleep. */
async function connectThroughProxy(database = 'postgres') {
  const sockets: Socket[] = []
  const ofNewSessions = { delayMs: 0 }
  const { host, port } = servers.postgres18
  const proxy = createServer((near) => {
    const far = connect(port, host)
    sockets.push(near, far)
    for (const socket of [near, far]) socket.on('error', () => {})
    // The delay is read when a socket arrives, so changing it later affects new sessions and
    // cancel requests, but not the sockets that are already joined.
    setTimeout(() => near.pipe(far).pipe(near), ofNewSessions.delayMs)
  })
  proxies.push(proxy)
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  const address = proxy.address() as { port: number }
  const connection = new PostgresConnection(QUICK)
  connections.push(connection)
  const config = postgresConfig('postgres18', database, { host: '127.0.0.1', port: address.port })
  await connection.connect(config)
  // Neither side sees its socket close, and bytes sent from now on are not passed on. Sockets
  // accepted after this call work as usual.
  const fallSilent = () => sockets.forEach((socket) => socket.unpipe().pause())
  const logins = () => sockets.length / 2
  return { connection, config, ofNewSessions, fallSilent, logins }
}

test('an idle connection is tried before it is used', async () => {
  const { connection, fallSilent } = await connectThroughProxy()
  const primary = await connection.checkOut()
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect(await connection.checkOut()).toBe(primary)
  fallSilent()
  await new Promise((resolve) => setTimeout(resolve, 150))
  const checkout = connection.checkOut()
  await expect(checkout).rejects.toThrow(
    'connection lost: Ketrel hung up, because the server had not answered for 2 s',
  )
  await expect(checkout).rejects.toThrow(ConnectionLostError)
})

test('a changed password is sent once for the side session, however long it is missed', async () => {
  const role = `side_${crypto.randomUUID().slice(0, 8)}`
  await runOnPostgres('postgres18', 'postgres', `CREATE ROLE ${role} LOGIN PASSWORD 'old'`)
  const { config, logins } = await connectThroughProxy()
  const connection = new PostgresConnection()
  connections.push(connection)
  await connection.connect({ ...config, user: role, password: 'old' })
  const read = () =>
    connection.sideSession.use((session) => session.run('SELECT pg_backend_pid()'), {
      isRead: true,
    })
  await connection.sideSession.use((session) => session.run('SELECT 1'))
  await expect.poll(() => connection.hasOneSession).toBe(false)
  // A changed password does not end sessions that are already logged in, so the side session has
  // to be terminated for the old password to be tried again. The filter on the application name
  // spares the primary.
  await runOnPostgres(
    'postgres18',
    'postgres',
    `ALTER ROLE ${role} PASSWORD 'new';
     SELECT pg_terminate_backend(pid) FROM pg_stat_activity
     WHERE usename = '${role}' AND application_name = 'ketrel-aux'`,
  )
  const before = logins()
  const now = vi.spyOn(Date, 'now')
  onTestFinished(() => now.mockRestore())
  for (let minute = 0; minute < 5; minute++) {
    // The real time comes from `performance`, because `Date.now` is the mocked function. Each
    // round lies 61 s further ahead, so the last one seems to run 244 s later.
    now.mockReturnValue(performance.timeOrigin + performance.now() + minute * 61_000)
    await read()
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  expect(logins() - before).toBe(1)
})

test('a read goes along with the question whether the session is alive, however long it takes', async () => {
  const { connection, fallSilent } = await connectThroughProxy()
  const driver = new PostgresDriver(connection)
  // Three seconds are more than the 2 s of `probeTimeoutMs`, so a session that is merely busy must
  // not be taken for a dead one.
  const sleep = () => driver.sidebandQuery('SELECT pg_sleep(3)', [], { timeoutMs: 9_000 })
  await sleep()
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect((await sleep()).rows).toHaveLength(1)
  expect((await driver.query('SELECT 1')).rows).toEqual([[1]])
  await new Promise((resolve) => setTimeout(resolve, 150))
  fallSilent()
  await expect(driver.query('SELECT 1')).rejects.toThrow('connection lost: Ketrel hung up')
})

test.each([
  ['the whole network', 60_000, expect.stringContaining('cancel failed: no answer in')],
  ['the line of the session', 0, true],
])('a cancel ends the statement too when %s is silent', async (_, delayMs, outcome) => {
  const { connection, ofNewSessions, fallSilent } = await connectThroughProxy()
  const running = (await connection.checkOut()).run('SELECT pg_sleep(20)')
  // With 60 s, the cancel request itself gets no answer in time and fails. With 0 it reaches the
  // server, but the session's own line stays silent, so the end of the statement is never heard
  // and the session is given up after `closeTimeoutMs`.
  ofNewSessions.delayMs = delayMs
  fallSilent()
  // The expectation is attached before the cancel is awaited, since `running` may reject meanwhile
  // and would then count as an unhandled rejection.
  const lost = expect(running).rejects.toThrow('connection lost: Ketrel hung up')
  expect(await connection.cancel('primary').catch(String)).toEqual(outcome)
  await lost
})

test('a cancel that comes too late for its statement does not hit the next one', async () => {
  const { connection, ofNewSessions } = await connectThroughProxy()
  ofNewSessions.delayMs = 300
  const primary = await connection.checkOut()
  // The statement ends after about 100 ms, but the proxy holds the cancel back for 300 ms. Sent at
  // once, the next statement would run from 100 to 600 ms and be hit, so the session has to hold
  // it until the server has taken the cancel.
  const first = primary.run('SELECT pg_sleep(0.1)')
  const cancelled = connection.cancel('primary')
  await first
  expect((await primary.run('SELECT pg_sleep(0.5), 2')).rows[0]?.[1]).toBe(2)
  expect(await cancelled).toBe(true)
})

test('what a lost session left running or locked is ended by the next connect', async () => {
  const database = await createPostgresDatabase('postgres18')
  const { connection, config, fallSilent } = await connectThroughProxy(database)
  const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)
  await onServer('CREATE TABLE goods AS SELECT 1 AS id')
  const primary = await connection.checkOut()
  await primary.run('BEGIN')
  await primary.run('UPDATE goods SET id = 2')
  fallSilent()
  // This destroys the client's socket, but the silent proxy does not tell the server, where the
  // transaction lives on and keeps its lock on the row. The update at the end would then run into
  // its `lock_timeout`.
  connection.markLost('silent')
  await connection.connect(config)
  await onServer(`SET lock_timeout = '1s'; UPDATE goods SET id = 3`)
})

test('a listener whose line fell silent keeps nobody from connecting again', async () => {
  const { config, fallSilent } = await connectThroughProxy()
  const listener = new PgListener(() => config)
  await listener.listen('news')
  fallSilent()
  // Not awaited yet, because no answer can come. Closing the listener has to settle this promise
  // too.
  const stopped = listener.unlisten('news')
  await listener.close()
  await stopped
})

test('a side session that the server has closed is opened again, and the transaction goes on', async () => {
  const database = await createPostgresDatabase('postgres18')
  const { connection } = await connectThroughProxy(database)
  const pidOfAux = () =>
    connection.sideSession.use(
      async (aux) => (await aux.run('SELECT pg_backend_pid()')).rows[0]![0],
    )
  const end = (pid: unknown) =>
    runOnPostgres('postgres18', database, 'SELECT pg_terminate_backend($1, 5000)', [pid])
  const primary = await connection.checkOut()
  await primary.run('BEGIN')
  await end(await pidOfAux())
  const pid = await pidOfAux()
  // While it works: a read is repeated, and anything else only fails.
  const job = async (aux: PostgresSession) => {
    // Only the session with the noted `pid` is ended during its own work. The repeat runs in a new
    // session with another process, skips this line and returns.
    if (aux.backend?.pid === pid) await Promise.all([aux.run('SELECT pg_sleep(20)'), end(pid)])
    return 'read'
  }
  expect(await connection.sideSession.use(job, { isRead: true })).toBe('read')
  const next = await pidOfAux()
  const failed = connection.sideSession.use((aux) =>
    Promise.all([aux.run('SELECT pg_sleep(20)'), end(next)]),
  )
  await expect(failed).rejects.toThrow('may or may not have taken effect')
  expect(connection.txnState).toBe('active')
  // The server would answer ROLLBACK if the transaction had failed, so the command shows that
  // losing side sessions did not touch it.
  expect((await primary.run('COMMIT')).command).toBe('COMMIT')
})
