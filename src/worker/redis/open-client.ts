// Opens one connection to a Redis server, or one client for a whole cluster, and says why it could not.

import type { Cluster, ClusterOptions, Redis, RedisOptions } from 'ioredis'
import type { Socket } from 'node:net'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorWithCode } from '../../shared/errors/error-code'
import { errorText } from '../../shared/errors/error-text'
import { endWithoutAddress } from '../end-without-address'
import { noteRefusal, refusalOf } from '../log-in'
import { NO_ANSWER } from '../patient-connect'
import type { Address } from './endpoint'
import { isRefusedLogin } from './is-refusal'
import { nodeId } from './node-state'

const SILENCE_MS = 10_000
const NODE_SILENCE_MS = 5_000

export async function openClient(config: ConnectionConfig, options: RedisOptions): Promise<Redis> {
  const { client, opened } = await startClient(config, options)
  try {
    await opened
    return client
  } catch (error) {
    client.disconnect()
    throw error
  }
}

export interface StartedClient {
  readonly client: Redis
  readonly opened: Promise<void> // of the first attempt
}

/**
 * The client goes on trying when the server does not answer, until it is told to disconnect. Fails at once when the
 * server has refused the same login before.
 */
export async function startClient(
  config: ConnectionConfig,
  options: RedisOptions,
): Promise<StartedClient> {
  const refusal = refusalOf(config)
  if (refusal) throw refusal
  const { Redis } = await import('ioredis')
  const client = new Redis(options)
  let cause: Error | undefined
  client.on('connecting', () => {
    if (refusalOf(config)) client.disconnect() // another client was refused meanwhile
  })
  client.on('error', (error: Error) => {
    // A NOAUTH only follows from a refused login. The error of the login itself says more.
    const saysLittle = (known: unknown) => !known || errorText(known).startsWith('NOAUTH')
    if (saysLittle(cause)) cause = error
    if (isRefusedLogin(error) && saysLittle(refusalOf(config))) noteRefusal(config, error)
    // The client only reports a refused SELECT, and would go on with the keys of database 0.
    if (isRefusedSelect(error) || refusalOf(config)) client.disconnect()
  })
  client.on('connect', () => {
    hangUpOnSilence(client)
    endWithoutAddress(client.stream as Socket)
  })
  const opened = client.connect().catch((error: unknown) => {
    throw cause ?? error
  })
  return { client, opened }
}

export async function openCluster(
  config: ConnectionConfig,
  seeds: readonly Address[],
  options: ClusterOptions,
): Promise<Cluster> {
  const { Cluster } = await import('ioredis')
  const cluster = new Cluster([...seeds], options)
  const accepting = new Set<string>()
  const refusing = new Set<string>()
  let cause: Error | undefined
  cluster.on('error', () => {}) // without a listener, they would be written to the console
  cluster.on('+node', (node: Redis) => node.once('ready', () => accepting.add(nodeId(node))))
  cluster.on('node error', (error: Error, address: string) => {
    // The client logs in anew for each look at the cluster. A single node may have other users than the rest, but when
    // it took this one before, the password was changed.
    if (isRefusedLogin(error)) {
      refusing.add(address)
      if (accepting.has(address) || refusing.size >= cluster.nodes().length) {
        noteRefusal(config, error)
        cluster.disconnect()
      }
    }
    const isSilent = error.message === 'timeout' // all that the client says of a node that hangs
    cause = isSilent ? new Error(`${address} does not answer.`, { cause: error }) : error
  })
  cluster.on('connect', () => askAnotherNodeOnSilence(cluster))
  try {
    await untilReady(cluster)
    return cluster
  } catch (error) {
    cluster.disconnect()
    throw cause ?? error
  }
}

/**
 * Waits until the cluster can be used. The promise of `connect` may never settle when a node does not answer
 * at first and the client tries again.
 */
function untilReady(cluster: Cluster): Promise<void> {
  return new Promise((resolve, reject) => {
    cluster.once('ready', resolve)
    const message = 'CLUSTERDOWN The cluster is not whole'
    cluster.once('end', () => reject(errorWithCode('CLUSTER_NOT_WHOLE', message)))
    cluster.connect().catch(reject)
  })
}

/** Before it is ready, the client asks one of the nodes for the state of the cluster, which may hang. */
function askAnotherNodeOnSilence(cluster: Cluster): void {
  const timer = setTimeout(() => cluster.disconnect(true), NODE_SILENCE_MS).unref()
  for (const event of ['ready', 'close']) cluster.once(event, () => clearTimeout(timer))
}

function isRefusedSelect(error: Error & { command?: { name?: string } }): boolean {
  return error.name === 'ReplyError' && error.command?.name === 'select'
}

/** Something may listen there that never answers what it is told, or stops before the client is ready. */
function hangUpOnSilence(client: Redis): void {
  const { stream } = client
  stream.setTimeout(SILENCE_MS, () => {
    stream.destroy(Object.assign(new Error(NO_ANSWER), { code: 'ETIMEDOUT' }))
  })
  const allowSilence = () => stream.setTimeout(0)
  client.once('ready', allowSilence)
  stream.once('close', () => client.off('ready', allowSilence))
}
