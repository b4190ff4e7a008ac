// Opens one session on a PostgreSQL server, with the TLS that the connection asks for, and asks the server to
// cancel what runs in one.

import { Socket } from 'node:net'
import pg from 'pg'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  buildTlsClientOptions,
  effectiveTlsMode,
  type TlsClientOptions,
} from '../../shared/connections/tls-policy'
import { endWithoutAddress } from '../end-without-address'
import { logIn } from '../log-in'
import { settledWithin } from '../settled-within'
import { noteReportedSettings } from './reported-settings'
import { useWireReader } from './wire-reader'

const CONNECT_TIMEOUT_MS = 10_000
const WAKES_WITHIN_MS = 60_000 // a hosted database that has gone to sleep
const KEEPALIVE_INITIAL_DELAY_MS = 10_000 // lets the system notice a dead socket that looks writable
const GOODBYE_TIMEOUT_MS = 2_000

export interface DialedSession {
  readonly client: pg.Client
  readonly usesTls: boolean
  /** Of the server that answered, since a name may lead to several. Undefined for a socket file. */
  readonly address: string | undefined
}

interface DialOptions {
  /** Where to go in place of the host, whose name the certificate still has to bear. */
  readonly address?: string | undefined
  /** False for further sessions, when the first one found that the server has no TLS. */
  readonly allowTls?: boolean
  /** Also ends a session that is already open. */
  readonly signal?: AbortSignal | undefined
  /** Called when the way to the server is open, right before the login. */
  readonly onReached?: (usesTls: boolean) => void
  /** What the login waits for once the way is open. */
  readonly loginAfter?: Promise<unknown>
}

/** Fails at once when the server has refused the same login before. */
export function dial(
  config: ConnectionConfig,
  applicationName: string,
  options?: DialOptions,
): Promise<DialedSession> {
  return logIn(config, () => openWithTls(config, applicationName, options))
}

async function openWithTls(
  config: ConnectionConfig,
  applicationName: string,
  { allowTls = true, ...options }: DialOptions = {},
): Promise<DialedSession> {
  const tls = allowTls ? buildTlsClientOptions(config) : undefined
  try {
    return await open(config, applicationName, tls, options)
  } catch (error) {
    // The client's own sentence, which has no code.
    const serverHasNoTls =
      error instanceof Error && error.message.toLowerCase().includes('does not support ssl')
    if (!serverHasNoTls || effectiveTlsMode(config) !== 'prefer') throw error
    return open(config, applicationName, undefined, options)
  }
}

/**
 * Opens two sessions. The second finds its way to the server while the first logs in, which spares up to three
 * round trips. It logs in only after the first: a wrong password is sent once, and when the server has a single
 * session left, the first gets it.
 */
export async function dialTwo(
  config: ConnectionConfig,
  [firstName, secondName]: readonly [string, string],
  signal?: AbortSignal,
): Promise<{ readonly first: DialedSession; readonly second: Promise<DialedSession> }> {
  const failure = new AbortController()
  const endOfSecond = AbortSignal.any([failure.signal, ...(signal ? [signal] : [])])
  let onReached = (_usesTls: boolean) => {}
  let onLogin = () => {}
  const reached = new Promise<boolean>((resolve) => (onReached = resolve))
  const loginAfter = new Promise<void>((resolve) => (onLogin = resolve))
  const second = reached.then((allowTls) =>
    dial(config, secondName, { allowTls, signal: endOfSecond, loginAfter }),
  )
  second.catch(() => {}) // it may fail before anybody waits for it
  try {
    const first = await dial(config, firstName, { signal, onReached })
    onLogin()
    return { first, second }
  } catch (error) {
    failure.abort()
    throw error
  }
}

/**
 * The protocol's own cancel: a short connection on the same way that names the session by the secret which it
 * got when it was opened. Unlike the number of a server process, that also finds the right session behind a
 * pooler. Settles when the server has passed the cancel on; fails with a TimeoutError when it does not answer.
 */
export async function requestCancel(
  config: ConnectionConfig,
  { client, usesTls, address }: DialedSession,
  timeoutMs: number,
): Promise<void> {
  const { host, port } = config
  const tls = usesTls ? buildTlsClientOptions(config) : undefined
  const { servername = host, ...tlsOptions } = tls ?? {}
  const { processID, secretKey } = client as unknown as { processID: number; secretKey: number }
  const connection = new CancelConnection({
    stream: socketTo(address ?? host),
    ssl: tls ? tlsOptions : false,
  })
  const send = () => connection.cancel(processID, secretKey)
  const giveUp = AbortSignal.timeout(timeoutMs)
  try {
    await new Promise<void>((resolve, reject) => {
      connection.on('error', reject)
      connection.on('end', resolve)
      connection.on('connect', () => (tls ? connection.requestSsl() : send()))
      connection.on('sslconnect', send)
      giveUp.addEventListener('abort', () =>
        reject(new DOMException(`no answer in ${timeoutMs}ms`, 'TimeoutError')),
      )
      if (host.startsWith('/')) connection.connect(`${host}/.s.PGSQL.${port}`)
      else connection.connect(port, servername)
    })
  } finally {
    connection.stream.destroy()
  }
}

/** Ends a session. What still runs in it loses its socket. Never fails. */
export async function hangUp(client: pg.Client): Promise<void> {
  // On a line that fell silent, the good-bye is never answered.
  const isAnswered = await settledWithin(GOODBYE_TIMEOUT_MS, client.end())
  if (!isAnswered) client.connection.stream.destroy()
}

async function open(
  config: ConnectionConfig,
  applicationName: string,
  tls: TlsClientOptions | undefined,
  { address, signal, onReached, loginAfter }: Omit<DialOptions, 'allowTls'>,
): Promise<DialedSession> {
  const { host, port, database, user, password, connectTimeoutSeconds } = config
  const { servername = host, ...tlsOptions } = tls ?? {}
  const sessions = loginAfter ? 2 : 1 // the one that it waits for may take as long
  const allowedMs = connectTimeoutSeconds && connectTimeoutSeconds * 1_000
  const client = new pg.Client({
    // The client checks the certificate against its `host`, so behind a tunnel this is not where the
    // socket goes.
    host: servername,
    stream: () => socketTo(address ?? host, signal),
    port,
    database,
    user,
    password: () => password, // a plain empty one would be looked for in the environment
    ssl: tls ? tlsOptions : false,
    application_name: applicationName,
    connectionTimeoutMillis: (allowedMs ?? WAKES_WITHIN_MS) * sessions,
    keepAlive: true,
    keepAliveInitialDelayMillis: KEEPALIVE_INITIAL_DELAY_MS,
  })
  useWireReader(client)
  noteReportedSettings(client)
  client.on('error', () => {}) // without a listener, a socket error would end the process
  const connection = client.connection as unknown as { startup(settings: object): void }
  const logIn = connection.startup.bind(connection)
  // By agreeing on TLS in its own way, the server has shown that it is PostgreSQL, or a gateway that wakes it.
  let isKnown = false
  const giveUp = setTimeout(
    () => {
      if (!isKnown) client.connection.stream.destroy(new Error('timeout expired'))
    },
    (allowedMs ?? CONNECT_TIMEOUT_MS) * sessions,
  )
  connection.startup = (settings) => {
    isKnown = tls !== undefined
    onReached?.(isKnown)
    if (loginAfter) void loginAfter.then(() => logIn(settings))
    else logIn(settings)
  }
  try {
    await client.connect()
    const { remoteAddress } = client.connection.stream as Socket
    return { client, usesTls: tls !== undefined, address: remoteAddress }
  } catch (error) {
    void client.end().catch(() => {})
    throw isKnown && error instanceof Error ? Object.assign(error, { reached: 'tls' }) : error
  } finally {
    clearTimeout(giveUp)
  }
}

// What the client's connection takes and can do beyond its published types.
const CancelConnection = pg.Connection as unknown as new (options: {
  stream: Socket
  ssl: object | false
}) => pg.Connection & {
  connect(portOrSocketFile: number | string, host?: string): void
  requestSsl(): void
  cancel(processId: number, secretKey: number): void
}

function socketTo(host: string, signal?: AbortSignal): Socket {
  const socket = new Socket({ ...(signal && { signal }) })
  const connect = socket.connect.bind(socket) as (port: number, host: string) => Socket
  socket.connect = ((port: number) => connect(port, host)) as Socket['connect']
  endWithoutAddress(socket)
  return socket
}
