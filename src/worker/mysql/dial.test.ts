/*
 * Runs `dial` against a real server through a local proxy that adds TLS, to see which certificates
 * each mode accepts. The proxy offers TLS in the server's greeting, takes the client's request for
 * it, decrypts, and passes the login on unencrypted. After the first answer it only copies bytes.
 * The last test goes to the server directly, which then offers no TLS.
 */
import { readFileSync } from 'node:fs'
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { TLSSocket } from 'node:tls'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { mysqlConfig } from '../../../tests/support/mariadb'
import { servers } from '../../../tests/support/servers'
import type { ConnectionTls } from '../../shared/connections/connection-config'
import { dial } from './dial'

const [ca, cert, key] = [servers.tls.caFile, servers.tls.certFile, servers.tls.keyFile].map(
  (file) => readFileSync(file, 'utf8'),
)
const OFFERS_TLS = 0x08 // in the second byte of what either side says it can

/** Speaks TLS for the test server, with a certificate for "localhost". */
const front = createServer((client) => {
  const server = connect(servers.mariadb.port, servers.mariadb.host)
  for (const socket of [client, server]) socket.on('error', () => {})
  client.on('close', () => server.destroy())
  greet(client, server).catch(() => client.destroy()) // one that refuses the certificate may reset
})

async function greet(client: Socket, server: Socket): Promise<void> {
  const [greeting] = (await once(server, 'data')) as [Buffer]
  const endOfVersion = greeting.indexOf(0, 5)
  // Index 5 follows the 4-byte header and the protocol version. Behind the zero that ends the
  // version text come 4 bytes of thread id, 8 of salt and a filler, so the flags begin at +14.
  greeting[endOfVersion + 15]! |= OFFERS_TLS
  client.write(greeting)

  const [request] = (await once(client, 'data')) as [Buffer]
  client.pause()
  // The request for TLS takes 36 bytes, header included. What arrived with it already belongs to
  // the TLS handshake, which would fail without it.
  if (request.length > 36) client.unshift(request.subarray(36))
  const secured = new TLSSocket(client, { isServer: true, cert, key })
  secured.on('error', () => {})

  // One packet more has passed on this side, and packets are numbered until the login is over.
  const [login] = (await once(secured, 'data')) as [Buffer]
  // The client numbers its login 2, after greeting 0 and request 1, but the server, which saw no
  // request, expects 1. Its answer 2 must reach the client as 3.
  login[3]! -= 1
  login[5]! &= ~OFFERS_TLS
  server.write(login)
  const [answer] = (await once(server, 'data')) as [Buffer]
  answer[3]! += 1
  secured.write(answer)
  secured.pipe(server).pipe(secured)
}

let port: number
beforeAll(async () => {
  await once(front.listen(0, '127.0.0.1'), 'listening')
  port = (front.address() as AddressInfo).port
})
afterAll(() => void front.close())

const open = async (tls: ConnectionTls, settings = {}) => {
  const client = await dial(mysqlConfig('ketrel', { port, ssl: true, tls, ...settings }))
  client.destroy()
  return (client as unknown as { stream: Socket }).stream instanceof TLSSocket
}

test('the certificate is checked as far as the connection asks', async () => {
  expect(await open({ mode: 'require' })).toBe(true)
  expect(await open({ mode: 'verify-ca', ca })).toBe(true)
  expect(await open({ mode: 'verify-full', ca, servername: 'localhost' })).toBe(true)
  // Without `ca`, nothing vouches for the test certificate.
  await expect(open({ mode: 'verify-ca' })).rejects.toThrow(
    'unable to verify the first certificate',
  )
  await expect(open({ mode: 'verify-full', ca, servername: 'db.test' })).rejects.toThrow(
    "Hostname/IP does not match certificate's altnames",
  )
  // The certificate does not name the address.
  await expect(open({ mode: 'verify-full', ca })).rejects.toThrow('127.0.0.1')
})

test('only "prefer" does without TLS where the server has none', async () => {
  // Overrides the proxy's port.
  const plain = { port: servers.mariadb.port }
  expect(await open({ mode: 'prefer' }, plain)).toBe(false)
  await expect(open({ mode: 'require' }, plain)).rejects.toThrow('secure connection')
})
