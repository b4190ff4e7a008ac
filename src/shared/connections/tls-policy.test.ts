import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { connect, createServer } from 'node:tls'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { ConnectionConfig, type ConnectionTls } from './connection-config'
import {
  assertTlsAllowedForTag,
  buildTlsClientOptions,
  resolveTls,
  withTunnelServername,
} from './tls-policy'

// Signed by itself for the name db.example, good for a hundred years.
const certificate = `-----BEGIN CERTIFICATE-----
MIIBmDCCAT6gAwIBAgIUTJcmFhdabM2c0Rj850fFUP+EV+UwCgYIKoZIzj0EAwIw
FTETMBEGA1UEAwwKZGIuZXhhbXBsZTAgFw0yNjEyMjYwOTEzMjdaGA8yMTI2MTIw
MjA5MTMyN1owFTETMBEGA1UEAwwKZGIuZXhhbXBsZTBZMBMGByqGSM49AgEGCCqG
SM49AwEHA0IABEHwho1I1QRlWRx4EQ30fZ4QRxnxuqWq1OUbUnV7/Y+49NINSYCd
EGcWLizXiu3PJKJy5RRIEInQHy7HhrN4mqujajBoMB0GA1UdDgQWBBSRp6JRSTQr
LG0H8Q28FKFLK5AS9jAfBgNVHSMEGDAWgBSRp6JRSTQrLG0H8Q28FKFLK5AS9jAV
BgNVHREEDjAMggpkYi5leGFtcGxlMA8GA1UdEwEB/wQFMAMBAf8wCgYIKoZIzj0E
AwIDSAAwRQIhAI2lI5ce1o1NuNxdBTa5mGz9g7o7ynuNnZw6HKeeotMOAiAjgLyN
3ucJ3s34/Mivf3Fex0W/7vdBLR/VMnoX0wsb+Q==
-----END CERTIFICATE-----`
const privateKey = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgx5LpB7nE6ylTqu45
vPvtNeTIEH1xy9xv7+H6iUWDU4uhRANCAARB8IaNSNUEZVkceBEN9H2eEEcZ8bql
qtTlG1J1e/2PuPTSDUmAnRBnFi4s14rtzySicuUUSBCJ0B8ux4azeJqr
-----END PRIVATE KEY-----`

const server = createServer({ cert: certificate, key: privateKey }, (socket) => socket.end())
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
afterAll(() => void server.close())

function connection(tls?: Partial<ConnectionTls>, host = 'localhost'): ConnectionConfig {
  return ConnectionConfig.parse({ id: '', name: 'a', host, port: 1, password: '', ssl: true, tls })
}

async function outcome(config: ConnectionConfig): Promise<string> {
  const { port } = server.address() as AddressInfo
  const socket = connect({ host: '127.0.0.1', port, ...buildTlsClientOptions(config) })
  try {
    await once(socket, 'secureConnect')
    return 'connected'
  } catch (error) {
    return (error as NodeJS.ErrnoException).code ?? String(error)
  } finally {
    socket.destroy()
  }
}

const unknownSigner = 'DEPTH_ZERO_SELF_SIGNED_CERT'
const wrongName = 'ERR_TLS_CERT_ALTNAME_INVALID'

test.each<[string, Partial<ConnectionTls> | undefined, string]>([
  ['no settings at all', undefined, unknownSigner],
  ['prefer', { mode: 'prefer' }, 'connected'],
  ['insecure', { mode: 'insecure' }, 'connected'],
  ['verify-ca, authority unknown', { mode: 'verify-ca', ca: ' ' }, unknownSigner],
  ['verify-ca', { mode: 'verify-ca', ca: certificate }, 'connected'],
  ['verify-full, host unlike the certificate', { ca: certificate }, wrongName],
  ['verify-full, name given', { ca: certificate, servername: 'db.example' }, 'connected'],
])('%s', async (_, tls, expected) => {
  expect(await outcome(connection(tls))).toBe(expected)
})

test('through a tunnel the certificate is still checked against the host the user typed', async () => {
  const typed = connection({ ca: certificate, servername: ' ' }, 'db.example')
  const tunnelled = { ...withTunnelServername(typed, typed.host), host: '127.0.0.1' }
  expect(await outcome(tunnelled)).toBe('connected')
  const named = connection({ servername: 'other.example' })
  expect(withTunnelServername(named, 'db.example')).toBe(named)
})

test('a production connection must check the certificate, unless TLS is off', () => {
  const check = (config: ConnectionConfig, tag?: string) => () =>
    assertTlsAllowedForTag(resolveTls(config), tag)
  const insecure = connection({ mode: 'insecure' })
  expect(check(insecure, 'prod')).toThrow('TLS mode "require" does not verify')
  expect(check(connection({ mode: 'prefer' }), 'prod')).toThrow('TLS mode "prefer"')
  expect(check(insecure, 'staging')).not.toThrow()
  expect(check(connection({ mode: 'verify-ca' }), 'prod')).not.toThrow()
  expect(check({ ...insecure, ssl: false }, 'prod')).not.toThrow()
  expect(buildTlsClientOptions({ ...connection(), ssl: false })).toBeUndefined()
})
