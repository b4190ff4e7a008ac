// Opens one session on a MySQL or MariaDB server, with the TLS that the connection asks for.

import type { Connection } from 'mysql2'
import { connect, type Socket } from 'node:net'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { isLoopback } from '../../shared/connections/is-loopback'
import {
  buildTlsClientOptions,
  effectiveTlsMode,
  type TlsClientOptions,
} from '../../shared/connections/tls-policy'
import { endWithoutAddress } from '../end-without-address'
import { logIn } from '../log-in'

const CONNECT_TIMEOUT_MS = 10_000
const KEEPALIVE_INITIAL_DELAY_MS = 10_000 // lets the system notice a dead socket that looks writable

/** The server has no TLS, or only versions that are too old. */
const WITHOUT_TLS: readonly unknown[] = ['HANDSHAKE_NO_SSL_SUPPORT', 'HANDSHAKE_SSL_ERROR']

/** Fails at once when the server has refused the same login before. The signal ends the session, also once it is open. */
export function dial(config: ConnectionConfig, signal?: AbortSignal): Promise<Connection> {
  return logIn(config, () => openWithTls(config, signal))
}

async function openWithTls(config: ConnectionConfig, signal?: AbortSignal): Promise<Connection> {
  const tls = buildTlsClientOptions(config)
  try {
    return await open(config, tls, signal)
  } catch (error) {
    const { code } = error as { code?: unknown }
    if (!WITHOUT_TLS.includes(code) || effectiveTlsMode(config) !== 'prefer') throw error
    return open(config, undefined, signal)
  }
}

async function open(
  { host, port, user, password, database, connectTimeoutSeconds }: ConnectionConfig,
  tls: TlsClientOptions | undefined,
  signal: AbortSignal | undefined,
): Promise<Connection> {
  const { default: mysql } = await import('mysql2')
  const { servername = host, checkServerIdentity, ...certificates } = tls ?? {}
  const verifyIdentity = tls?.rejectUnauthorized === true && !checkServerIdentity
  const client = mysql.createConnection({
    // The client checks the certificate against its `host`, so behind a tunnel this is not where the
    // socket goes.
    host: servername,
    stream: () => socketTo(host, port, servername, signal),
    port,
    ...(user && { user }),
    ...(password && { password }),
    ...(database && { database }),
    ...(tls && { ssl: { ...certificates, verifyIdentity } }),
    // Without TLS, MySQL takes the password of a new account only under a key of its own. Asked for over a
    // network, somebody else could send theirs.
    allowPublicKeyRetrieval: isLoopback(host),
    connectTimeout: connectTimeoutSeconds ? connectTimeoutSeconds * 1_000 : CONNECT_TIMEOUT_MS,
    // The first changes how a statement is read, the second lets a server ask for our files.
    flags: ['-IGNORE_SPACE', '-LOCAL_FILES'],
    rowsAsArray: true,
    dateStrings: true,
    supportBigNumbers: true,
    bigNumberStrings: true,
    jsonStrings: true,
    timezone: 'Z',
  })
  client.on('error', () => {}) // without a listener, a socket error would end the process
  try {
    await new Promise<void>((resolve, reject) => {
      client.connect((error) => (error ? reject(error) : resolve()))
    })
    return client
  } catch (error) {
    client.destroy()
    throw error
  }
}

function socketTo(
  host: string,
  port: number,
  servername: string,
  signal: AbortSignal | undefined,
): Socket {
  const socket = connect({
    host,
    port,
    noDelay: true,
    keepAlive: true,
    keepAliveInitialDelay: KEEPALIVE_INITIAL_DELAY_MS,
    ...(signal && { signal }),
  })
  endWithoutAddress(socket)
  // The client gives TLS no server name when it is an address. Node then checks the certificate for `_host`
  // and, without that, would accept one for "localhost".
  return Object.assign(socket, { _host: servername })
}
