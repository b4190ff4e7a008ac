// Where is the Redis that a connection's host field names? Besides a host, the field takes the path of a
// socket, a list of sentinels with the name of their master, and a list of cluster nodes.

import type { RedisOptions } from '../../shared/connections/connection-config'
import { splitSentinelLogin } from '../../shared/redis/split-sentinel-login'

export interface Address {
  readonly host: string
  readonly port: number
}

export type Endpoint =
  | { readonly kind: 'tcp'; readonly address: Address }
  | { readonly kind: 'socket'; readonly path: string }
  | { readonly kind: 'cluster'; readonly nodes: readonly Address[] }
  | SentinelEndpoint

export interface SentinelEndpoint {
  readonly kind: 'sentinel'
  readonly sentinels: readonly Address[]
  readonly master: string
  readonly user?: string | undefined // of the sentinels, not of the master
  readonly password?: string | undefined
}

const SENTINEL_PORT = 26_379
const USUAL_PORT = 6_379

/**
 * The prefix decides the kind, and a field without a known one is a host as a whole: no port is
 * split off it. Throws when a sentinel address is malformed or a list names no host.
 */
export function parseRedisEndpoint(
  hostField: string,
  port: number,
  sentinelLogin: RedisOptions = {},
): Endpoint {
  const field = hostField.trim()
  if (field.startsWith('unix:')) {
    return { kind: 'socket', path: field.slice('unix:'.length).replace(/^\/\/(?=\/)/, '') }
  }
  if (field.startsWith('/')) return { kind: 'socket', path: field }
  if (/^sentinel:\/\//i.test(field)) return parseSentinel(field, sentinelLogin)
  const [, nodeList] = /^cluster:\/\/(.+)$/is.exec(field) ?? []
  if (nodeList === undefined) return { kind: 'tcp', address: { host: field, port } }
  // A port of 0 counts as not given, and nodes without their own port then get 6379.
  const nodes = parseHostList(nodeList, port || USUAL_PORT)
  if (nodes.length === 0) throw new Error('cluster:// needs at least one node')
  return { kind: 'cluster', nodes }
}

function parseSentinel(field: string, storedLogin: RedisOptions): SentinelEndpoint {
  // A login in the field replaces the stored one as a whole; the two are not mixed.
  const { host, login = storedLogin } = splitSentinelLogin(field)
  // The hosts end at the first slash, and all that follows is the master's name, which may hold an
  // encoded slash: `my%2Fmaster` becomes `my/master`.
  const [, hosts, master] = /^sentinel:\/\/([^/]+)\/(.+)$/is.exec(host) ?? []
  if (hosts === undefined || master === undefined) {
    throw new Error('Sentinel host must look like sentinel://host:26379,host2:26379/master-name')
  }
  const sentinels = parseHostList(hosts, SENTINEL_PORT)
  if (sentinels.length === 0) throw new Error('sentinel:// needs at least one host')
  return {
    kind: 'sentinel',
    sentinels,
    master: decodeURIComponent(master),
    user: login.sentinelUser || undefined,
    password: login.sentinelPassword || undefined,
  }
}

/**
 * Blank items are dropped, so that `a,,b` gives two addresses and `,` gives none, which the
 * callers refuse.
 */
function parseHostList(list: string, defaultPort: number): Address[] {
  const items = list.split(',').map((item) => item.trim())
  return items.filter(Boolean).map((item) => {
    // `[::1]:7001` gives host `::1` and port 7001. The brackets matter: a bare `::2` would be read
    // as host `:` with port 2.
    const [, bracketed, named, port] = /^(?:\[(.+)\]|(.+?))(?::(\d+))?$/.exec(item) ?? []
    return { host: bracketed ?? named ?? item, port: port ? Number(port) : defaultPort }
  })
}
