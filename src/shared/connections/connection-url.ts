// Reads a connection URL, as hosting providers hand them out and links carry them. What comes out is only
// a proposal for the connection form: nothing connects by itself.

import { agreesOnTls, ENGINES } from '../engines/engine-facts'
import type { ConnectionPrefill } from '../workspace/launch-action'
import { asConnectionUrl } from './as-connection-url'
import { ConnectTimeout, type ConnectionEngine } from './connection-config'
import { isHost } from './is-host'
import { startupSqlOfUrl } from './startup-sql-of-url'
import { tlsModeOfUrl } from './tls-mode-of-url'

export type ParsedConnectionUrl = Omit<ConnectionPrefill, 'name' | 'readOnly'>

export const MAX_NAME_LENGTH = 80

const SCHEMES = new Map<string, { readonly engine: ConnectionEngine; readonly tls: boolean }>([
  ['postgres', { engine: 'postgres', tls: false }],
  ['postgresql', { engine: 'postgres', tls: false }],
  ['mysql', { engine: 'mysql', tls: false }],
  ['mariadb', { engine: 'mysql', tls: false }],
  ['clickhouse', { engine: 'clickhouse', tls: false }],
  ['redis', { engine: 'redis', tls: false }],
  ['rediss', { engine: 'redis', tls: true }],
  ['opensearch', { engine: 'opensearch', tls: false }],
  ['http', { engine: 'opensearch', tls: false }],
  ['https', { engine: 'opensearch', tls: true }],
])

/** Returns the engine of a URL scheme, in any letter case; undefined for an unknown scheme. */
export function engineForScheme(scheme: string) {
  return SCHEMES.get(scheme.toLowerCase())
}

/** Throws an error whose message is for the user. */
export function parseConnectionUrl(text: string): ParsedConnectionUrl {
  const [, scheme, rest] = /^([a-z][a-z\d+.-]*)(:\/\/.*)$/is.exec(asConnectionUrl(text)) ?? []
  if (scheme === undefined) {
    throw new Error('Not a connection URL — expected e.g. postgres://user@host/db')
  }
  const known = engineForScheme(scheme)
  if (!known) throw new Error(`Unsupported URL scheme "${scheme}://"`)

  const url = parseAddress(rest!)
  const { engine } = known
  if (isCutShort(engine, url)) throw new Error(ESCAPE_PASSWORD)
  const query = (name: string) => url.searchParams.get(name) || ''
  const { host, port } = placeOf(engine, url, query)
  const said = tlsModeOfUrl(engine, url.searchParams, { isOn: known.tls })
  // The servers' own clients encrypt where they can, and many hosts accept nothing else.
  const mode = said ?? (agreesOnTls(engine) ? 'prefer' : 'disable')
  const ssl = mode !== 'disable'
  const bootstrapSql = engine === 'postgres' ? startupSqlOfUrl(url.searchParams) : ''
  const hasTimeout = engine === 'postgres' || engine === 'mysql'
  const timeout = hasTimeout && ConnectTimeout.safeParse(Number(query('connect_timeout'))).data
  const usualPort = (ssl && ENGINES[engine].tlsPort) || ENGINES[engine].port
  return {
    engine,
    host,
    port: port === '' ? usualPort : Number(port),
    database: databaseOf(engine, decoded(url.pathname.replace(/^\/+/, '')), query),
    user: decoded(url.username) || query('user'),
    password: decoded(url.password) || query('password'),
    ssl,
    ...(ssl && { tls: { mode } }),
    ...(bootstrapSql && { bootstrapSql }),
    ...(timeout && { connectTimeoutSeconds: timeout }),
  }
}

/**
 * Returns what the connection form is filled with. Without a `name`, the connection is named after
 * its host. Throws as `parseConnectionUrl` does.
 */
export function prefillFromConnectionUrl(
  text: string,
  { name = '', readOnly = false }: { name?: string; readOnly?: boolean } = {},
): ConnectionPrefill {
  const parsed = parseConnectionUrl(text)
  return { ...parsed, name: name.trim().slice(0, MAX_NAME_LENGTH) || parsed.host, readOnly }
}

// Parses the address under a scheme of our own, so that the same rules hold for every
// engine and port 80 of "http" is kept.
function parseAddress(rest: string): URL {
  try {
    return new URL(`server${rest}`)
  } catch (cause) {
    throw new Error(whyUnreadable(rest), { cause })
  }
}

/**
 * Whether a "/", "?" or "#" in the password has ended the server's part too early, so that another server would get the
 * start of it. The URL of a dashboard has a "#" of its own.
 */
function isCutShort(engine: ConnectionEngine, { pathname, searchParams, hash }: URL): boolean {
  const hasHash = hash !== '' && (engine !== 'opensearch' || pathname === '')
  const names = [...searchParams].map(([name]) => name)
  return hasHash || [pathname, ...names].some((part) => part.includes('@'))
}

/** For PostgreSQL, parameters may name the server too, or the folder of its socket. They win, as in its own clients. */
function placeOf(engine: ConnectionEngine, url: URL, query: (name: string) => string) {
  const parameter = engine === 'postgres' ? query : () => ''
  const host = parameter('host') || decoded(url.hostname.replace(/^\[(.*)\]$/, '$1'))
  const port = parameter('port') || url.port
  if (host.includes(',')) throw new Error(SEVERAL_SERVERS)
  if (!host || !isHost(host)) throw new Error('The connection URL has no host')
  if (!/^\d*$/.test(port) || Number(port) > 65_535) throw new Error(`"${port}" is no port`)
  return { host: host.startsWith('/') ? host : host.toLowerCase(), port }
}

const ESCAPE_PASSWORD = 'In a URL, write "/" in the password as %2F, "?" as %3F and "#" as %23.'
const SEVERAL_SERVERS =
  'This URL names several servers. Leave one of them, the one that takes changes.'

function whyUnreadable(rest: string): string {
  const at = rest.lastIndexOf('@')
  if (/[/?#]/.test(rest.slice(3, Math.max(at, 3)))) {
    return ESCAPE_PASSWORD
  }
  if (/^[^/?#]*,/.test(rest.slice(Math.max(at + 1, 3)))) {
    return SEVERAL_SERVERS
  }
  return 'Could not parse the connection URL'
}

function databaseOf(
  engine: ConnectionEngine,
  path: string,
  query: (name: string) => string,
): string {
  switch (engine) {
    case 'postgres':
      return path || query('dbname')
    case 'mysql':
    case 'clickhouse':
      return path || query('database')
    case 'redis':
      return path || query('db') || '0'
    case 'opensearch':
    case 'sqlite':
    case 'duckdb':
      return ''
  }
}

function decoded(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch (cause) {
    throw new Error('A "%" in the connection URL stands for nothing. Write it as "%25".', { cause })
  }
}
