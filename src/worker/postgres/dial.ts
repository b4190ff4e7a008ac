// Opens one session on a PostgreSQL server, with the TLS that the connection asks for.

import { Socket } from 'node:net'
import pg from 'pg'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  buildTlsClientOptions,
  effectiveTlsMode,
  type TlsClientOptions,
} from '../../shared/connections/tls-policy'
import { useWireReader } from './wire-reader'

const CONNECT_TIMEOUT_MS = 10_000
const KEEPALIVE_INITIAL_DELAY_MS = 10_000 // lets the system notice a dead socket that looks writable

export interface DialedSession {
  readonly client: pg.Client
  readonly usesTls: boolean
}

/** `allowTls: false` repeats for further sessions what the first one found out about the server. */
export async function dial(
  config: ConnectionConfig,
  applicationName: string,
  { allowTls = true } = {},
): Promise<DialedSession> {
  const tls = allowTls ? buildTlsClientOptions(config) : undefined
  try {
    return { client: await open(config, applicationName, tls), usesTls: tls !== undefined }
  } catch (error) {
    const serverHasNoTls =
      error instanceof Error && error.message.toLowerCase().includes('does not support ssl')
    if (!serverHasNoTls || effectiveTlsMode(config) !== 'prefer') throw error
    return { client: await open(config, applicationName, undefined), usesTls: false }
  }
}

async function open(
  config: ConnectionConfig,
  applicationName: string,
  tls: TlsClientOptions | undefined,
): Promise<pg.Client> {
  const { host, port, database, user, password } = config
  const { servername = host, ...tlsOptions } = tls ?? {}
  const client = new pg.Client({
    // The client checks the certificate against its `host`, so behind a tunnel this is not where the
    // socket goes.
    host: servername,
    stream: () => socketTo(host),
    port,
    database,
    user,
    password: () => password, // a plain empty one would be looked for in the environment
    ssl: tls ? tlsOptions : false,
    application_name: applicationName,
    connectionTimeoutMillis: CONNECT_TIMEOUT_MS,
    keepAlive: true,
    keepAliveInitialDelayMillis: KEEPALIVE_INITIAL_DELAY_MS,
  })
  useWireReader(client)
  client.on('error', () => {}) // without a listener, a socket error would end the process
  try {
    await client.connect()
    return client
  } catch (error) {
    void client.end().catch(() => {})
    throw error
  }
}

function socketTo(host: string): Socket {
  const socket = new Socket()
  const connect = socket.connect.bind(socket) as (port: number, host: string) => Socket
  socket.connect = ((port: number) => connect(port, host)) as Socket['connect']
  return socket
}
