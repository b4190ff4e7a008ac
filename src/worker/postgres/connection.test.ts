import { connect, createServer, type Server, type Socket } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { countSleepers, createPostgresDatabase, servers } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import { ConnectionLostError } from '../../shared/errors/connection-lost'
import { PostgresConnection } from './connection'

const QUICK = {
  idleProbeAfterMs: 100,
  probeTimeoutMs: 2_000,
  closeTimeoutMs: 2_000,
  cancelTimeoutMs: 2_000,
}

const proxies: Server[] = []
const connections: PostgresConnection[] = []

afterEach(async () => {
  await Promise.all(connections.splice(0).map((connection) => connection.disconnect()))
  for (const proxy of proxies.splice(0)) proxy.close()
})

/** A connection whose network can fall silent without closing, as after a laptop was asleep. */
async function connectThroughProxy(database = 'postgres') {
  const sockets: Socket[] = []
  const { host, port } = servers.postgres18
  const proxy = createServer((near) => {
    const far = connect(port, host)
    sockets.push(near, far)
    near.pipe(far).pipe(near)
    for (const socket of [near, far]) socket.on('error', () => {})
  })
  proxies.push(proxy)
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  const address = proxy.address() as { port: number }
  const connection = new PostgresConnection(QUICK)
  connections.push(connection)
  await connection.connect(
    postgresConfig('postgres18', database, { host: '127.0.0.1', port: address.port }),
  )
  const fallSilent = () => sockets.forEach((socket) => socket.unpipe().pause())
  return { connection, sockets, fallSilent }
}

test('an idle connection is tried before it is used', async () => {
  const { connection, fallSilent } = await connectThroughProxy()
  const primary = await connection.checkOut('primary')
  await primary.run('BEGIN')
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect(await connection.checkOut('primary')).toBe(primary)
  fallSilent()
  await new Promise((resolve) => setTimeout(resolve, 150))
  const checkout = connection.checkOut('primary')
  await expect(checkout).rejects.toThrow(
    'connection lost: primary liveness probe failed: no answer in 2000ms',
  )
  await expect(checkout).rejects.toThrow(ConnectionLostError)
  expect(connection.lostInTxn).toBe(true)
})

test('a cancel that nobody answers ends the statement too', async () => {
  const { connection, fallSilent } = await connectThroughProxy()
  const running = (await connection.checkOut('primary')).run('SELECT pg_sleep(20)')
  fallSilent()
  await Promise.all([
    expect(connection.cancel('primary')).rejects.toThrow('cancel failed: no answer in 2000ms'),
    expect(running).rejects.toThrow('connection lost: cancel (primary) unanswered'),
  ])
})

test('a cancel that worked is confirmed, although the connection is closed right after it', async () => {
  const database = await createPostgresDatabase('postgres18')
  const { connection, sockets } = await connectThroughProxy(database)
  const running = (await connection.checkOut('primary')).run('SELECT pg_sleep(20)').catch(String)
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
  // Only the primary session, the first one, gets its answers at once.
  const slow = sockets.slice(2).filter(({ remotePort }) => remotePort === servers.postgres18.port)
  for (const socket of slow) socket.pause()
  const cancelled = connection.cancel('primary').catch(String)
  expect(await running).toContain('canceling statement due to user request')
  const closed = connection.disconnect()
  for (const socket of slow) socket.resume()
  expect(await cancelled).toBe(true)
  await closed
})
