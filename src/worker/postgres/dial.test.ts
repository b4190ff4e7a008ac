/*
 * Runs dial, dialTwo and requestCancel against the Postgres servers of the test setup, over real
 * sockets. Two tests put a local TCP server in between, one to record the logins and one to delay
 * the answer. The cancel tests keep a long query running on a dialed session and expect it to fail
 * once the cancel arrives.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { connect, createServer, type AddressInfo } from 'node:net'
import { TLSSocket } from 'node:tls'
import { expect, onTestFinished, test } from 'vitest'
import { servers, type PostgresServer } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'
import type { ConnectionTls } from '../../shared/connections/connection-config'
import { dial, dialTwo, requestCancel } from './dial'

const ca = readFileSync(servers.tls.caFile, 'utf8')

async function connectWith(
  server: PostgresServer,
  tls: Partial<ConnectionTls>,
  host = 'localhost',
): Promise<boolean> {
  // The caller's settings are spread last, so a given mode replaces verify-full and an empty
  // object keeps it.
  const settings = { ssl: true, host, tls: { mode: 'verify-full' as const, ...tls } }
  const { client } = await dial(postgresConfig(server, 'postgres', settings), 'test')
  try {
    // The server itself reports whether this very session is encrypted, so the result does not
    // rest on what the client believes.
    const { rows } = await client.query<{ ssl: boolean }>(
      'SELECT ssl FROM pg_stat_ssl WHERE pid = pg_backend_pid()',
    )
    return rows[0]!.ssl
  } finally {
    await client.end()
  }
}

test('checks the server as far as the mode asks', async () => {
  expect(await connectWith('postgres15', { ca })).toBe(true)
  expect(await connectWith('postgres15', { mode: 'require' })).toBe(true)
  await expect(connectWith('postgres15', {})).rejects.toThrow(/self-signed|unable to/)
  // The certificate does not cover this name. With the same authority, verify-full therefore fails
  // and verify-ca, which leaves the name out, succeeds.
  const servername = 'db.example.com'
  await expect(connectWith('postgres15', { ca, servername })).rejects.toThrow(servername)
  expect(await connectWith('postgres15', { ca, servername, mode: 'verify-ca' })).toBe(true)
})

test('behind a tunnel the certificate is that of the distant host', async () => {
  expect(await connectWith('postgres15', { ca, servername: 'localhost' }, '127.0.0.1')).toBe(true)
})

test('goes without TLS only where it is merely preferred', async () => {
  expect(await connectWith('postgres18', { mode: 'prefer' })).toBe(false)
  await expect(connectWith('postgres18', { mode: 'require' })).rejects.toThrow('support SSL')
})

test('of two sessions the second logs in only after the first, so a wrong password is sent once', async () => {
  const logins: string[] = []
  const between = createServer((client) => {
    const { host, port } = servers.postgres18
    const server = connect(port, host)
    // A socket that emits an error without a listener would throw and end the test run.
    for (const socket of [client, server]) socket.on('error', () => {})
    client.on('data', (data) => {
      // The startup message holds names and values, each ended by a zero byte, so the match stops
      // at the end of the value. Decoding as latin1 keeps one character for each byte, whatever
      // else the chunk holds.
      const name = /application_name\0(\w+)/.exec(data.toString('latin1'))?.[1]
      if (name) logins.push(name)
    })
    client.pipe(server).pipe(client)
  })
  await once(between.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void between.close())
  const { port } = between.address() as AddressInfo
  const dialWith = (password: string) =>
    dialTwo(postgresConfig('postgres18', 'postgres', { host: '127.0.0.1', port, password }), [
      'one',
      'two',
    ])

  await expect(dialWith('wrong')).rejects.toThrow('password authentication failed')
  // One entry means that the second session never sent its startup message after the first was
  // refused. The list is not cleared, so this entry is also the first of the three expected below.
  expect(logins).toEqual(['one'])
  const { first, second } = await dialWith(servers.postgres18.password)
  // The second session comes as a promise of its own, apart from the first, and both must end.
  await Promise.all([first.client.end(), (await second).client.end()])
  expect(logins).toEqual(['one', 'one', 'two'])
})

test('a database that sleeps behind its gateway has a minute to wake, or the time that the user allows', async () => {
  const gateway = createServer((near) => {
    near.once('data', () => {
      // The first bytes from the client ask for TLS, and the single letter S agrees to it. The
      // handler runs once, so that what follows reaches the TLS socket instead.
      near.write('S')
      const cert = {
        cert: readFileSync(servers.tls.certFile),
        key: readFileSync(servers.tls.keyFile),
      }
      const client = new TLSSocket(near, { isServer: true, ...cert })
      const { host, port } = servers.postgres18
      // The handshake can finish at once, but nothing answers the login for 11 seconds. A limit of
      // 1 second runs out long before that, while the second dial has to wait through a delay of
      // its own.
      setTimeout(() => client.pipe(connect(port, host)).pipe(client), 11_000)
    })
  })
  await once(gateway.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void gateway.close())
  const { port } = gateway.address() as AddressInfo
  const address = { host: '127.0.0.1', port, ssl: true, tls: { mode: 'require' as const } }
  const config = postgresConfig('postgres18', 'postgres', address)
  const impatient = dial({ ...config, connectTimeoutSeconds: 1 }, 'test')
  await expect(impatient).rejects.toThrow('timeout')
  const { client } = await dial(config, 'test')
  await client.end()
})

test('a cancel goes to the server that answered, wherever the name leads by now', async () => {
  const dialed = await dial(postgresConfig('postgres18', 'postgres', { host: 'localhost' }), 'test')
  onTestFinished(() => dialed.client.end())
  // The expectation is attached before the cancel is sent, so the rejection has a handler whenever
  // it comes.
  const running = expect(dialed.client.query('SELECT pg_sleep(20)')).rejects.toThrow('user request')
  // A cancel that arrives before the query has started does nothing, and the query would then
  // sleep its full 20 seconds.
  await new Promise((resolve) => setTimeout(resolve, 200))
  await requestCancel(
    postgresConfig('postgres18', 'postgres', { host: 'x.invalid' }),
    dialed,
    5_000,
  )
  await running
})

test('a cancel takes the same way, TLS included', async () => {
  const tls = { mode: 'verify-full' as const, ca, servername: 'localhost' }
  const config = postgresConfig('postgres15', 'postgres', { ssl: true, host: '127.0.0.1', tls })
  const dialed = await dial(config, 'test')
  try {
    const running = dialed.client.query('SELECT pg_sleep(20)')
    const stopped = expect(running).rejects.toThrow('user request')
    await new Promise((resolve) => setTimeout(resolve, 200))
    await requestCancel(config, dialed, 5_000)
    await stopped
    // Without the authority the cancel's own connection must fail its certificate check, although
    // the session it aims at was verified before.
    const stranger = { ...config, tls: { ...tls, ca: undefined } }
    await expect(requestCancel(stranger, dialed, 5_000)).rejects.toThrow(/self-signed|unable to/)
  } finally {
    await dialed.client.end()
  }
})
