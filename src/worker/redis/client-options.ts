// How the Redis client is set up for a server, and for the nodes of a cluster.

import { isIP } from 'node:net'
import { checkServerIdentity, type ConnectionOptions, type PeerCertificate } from 'node:tls'
import type { ClusterOptions, RedisOptions } from 'ioredis'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { buildTlsClientOptions } from '../../shared/connections/tls-policy'
import type { Endpoint } from './endpoint'

const CONNECT_TIMEOUT_MS = 10_000
const KEEPALIVE_INITIAL_DELAY_MS = 10_000 // lets the system notice a dead socket that looks writable
const SLOTS_TIMEOUT_MS = 5_000
const SLOTS_REFRESH_MS = 5_000
const CLUSTER_RETRY_MS = 200
const FIRST_LOGIN_MS = 2_000
const CLUSTER_PATIENCE_MS = 2_000

/**
 * How soon a client connects anew. When all connections broke at once, one logs in before the others: after a change of
 * the password, the server then refuses it only once.
 */
export function reconnectAfterMs(
  attempt: number,
  { isFirst = false }: { readonly isFirst?: boolean } = {},
): number {
  return attempt === 1 && !isFirst ? FIRST_LOGIN_MS : Math.min(attempt * 50, 2_000)
}

export function clientOptions(
  config: ConnectionConfig,
  endpoint: Endpoint,
  database: number,
): RedisOptions {
  const common = {
    ...nodeOptions(config),
    db: database,
    // After a failover the name leads to another server, which the user's next attempt then reaches.
    reconnectOnError: ({ message }: Error) => message.startsWith('READONLY'),
  }
  const tls = tlsOptions(config, endpoint)
  switch (endpoint.kind) {
    case 'socket':
      return { ...common, path: endpoint.path }
    case 'tcp':
      return { ...common, ...endpoint.address, tls }
    case 'cluster':
      return { ...common, ...endpoint.nodes[0], tls }
    case 'sentinel':
      return {
        ...common,
        sentinels: [...endpoint.sentinels],
        name: endpoint.master,
        sentinelUsername: endpoint.user,
        sentinelPassword: endpoint.password,
        sentinelCommandTimeout: CONNECT_TIMEOUT_MS,
        // The old master may go on taking writes for seconds, which are lost when it becomes a replica.
        failoverDetector: true,
        sentinelRetryStrategy: () => null, // it would ask for ever, and never say that nobody answers
        ...(tls && { tls, sentinelTLS: tls, enableTLSForSentinelMode: true }),
      }
  }
}

export function clusterOptions(config: ConnectionConfig, endpoint: Endpoint): ClusterOptions {
  const tls = tlsOptions(config, endpoint)
  const start = Date.now()
  return {
    lazyConnect: true,
    enableReadyCheck: true,
    slotsRefreshTimeout: SLOTS_TIMEOUT_MS,
    // After a planned failover no connection breaks, but the old master refuses writes.
    slotsRefreshInterval: SLOTS_REFRESH_MS,
    clusterRetryStrategy: (attempt) => {
      // Each attempt asks one of the nodes, which may be the one that is down.
      const isWorthIt = attempt < 3 || (attempt < 8 && Date.now() - start < CLUSTER_PATIENCE_MS)
      return isWorthIt ? CLUSTER_RETRY_MS : null
    },
    retryDelayOnFailover: 0, // a command whose answer was lost may have run, so it is not sent again
    redisOptions: { ...nodeOptions(config), tls },
    // A certificate bears the name of its node and not the address behind it.
    ...(tls && { dnsLookup: (name, callback) => callback(null, name) }),
  }
}

function nodeOptions({ user, password }: ConnectionConfig) {
  return {
    username: user || undefined,
    password: password || undefined,
    lazyConnect: true,
    connectTimeout: CONNECT_TIMEOUT_MS,
    keepAlive: KEEPALIVE_INITIAL_DELAY_MS,
    enableReadyCheck: true,
    maxRetriesPerRequest: 1,
    retryStrategy: (attempt) => reconnectAfterMs(attempt),
    autoResendUnfulfilledCommands: false, // the server may have run them before the connection broke
    protocol: 2,
    stringNumbers: true, // so that long ones keep their last digits
    maintNotifications: 'disabled',
    disableClientInfo: true, // the server would log a refusal for each user who may not set it
  } satisfies RedisOptions
}

/**
 * The certificate has to bear the name that the user entered. Sentinels and clusters name further servers,
 * often by number, so there it may also bear the address that was dialled.
 */
function tlsOptions(config: ConnectionConfig, endpoint: Endpoint): ConnectionOptions | undefined {
  const tls = buildTlsClientOptions({ ...config, host: '' })
  if (!tls) return undefined
  const { servername, ...checks } = tls
  const onlyName = servername || (endpoint.kind === 'tcp' ? endpoint.address.host : undefined)
  const checksName = tls.rejectUnauthorized && !tls.checkServerIdentity
  return {
    ...checks,
    ...(onlyName && !isIP(onlyName) && { servername: onlyName }),
    ...(checksName && {
      checkServerIdentity: (address: string, certificate: PeerCertificate) => {
        const names = onlyName ? [onlyName] : [address, ...hostsEntered(endpoint)]
        const problems = names.map((name) => checkServerIdentity(name, certificate))
        return problems.includes(undefined) ? undefined : problems[0]
      },
    }),
  }
}

function hostsEntered(endpoint: Endpoint): string[] {
  if (endpoint.kind === 'cluster') return endpoint.nodes.map(({ host }) => host)
  return endpoint.kind === 'sentinel' ? endpoint.sentinels.map(({ host }) => host) : []
}
