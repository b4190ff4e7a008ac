// The TLS handshake of a connection test, on a socket that has just reached the server. PostgreSQL and
// MySQL begin in plain text and switch, the others speak TLS from the first byte.

import { isIP } from 'node:net'
import type { Duplex } from 'node:stream'
import { connect, type TLSSocket } from 'node:tls'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorWithCode } from '../../shared/errors/error-code'
import { buildTlsClientOptions, effectiveTlsMode } from '../../shared/connections/tls-policy'

const ANSWER_TIMEOUT_MS = 10_000

/** Resolves to the protocol, such as "TLS 1.3"; undefined when both sides go on without TLS. */
export async function probeTls(
  socket: Duplex,
  config: ConnectionConfig,
): Promise<string | undefined> {
  const options = buildTlsClientOptions(config)
  if (!options) return undefined
  const { connectTimeoutSeconds: seconds } = config
  const allowedMs = seconds ? seconds * 1_000 : ANSWER_TIMEOUT_MS
  const ask = { postgres: askPostgres, mysql: askMysql }[config.engine as string]
  if (ask && !(await ask(socket, allowedMs))) {
    if (effectiveTlsMode(config) === 'prefer') return undefined
    throw errorWithCode('NO_TLS', 'The server does not support SSL connections')
  }
  const { servername = config.host, ...rest } = options
  const named = isIP(servername) ? { host: servername } : { host: servername, servername }
  const secured = connect({ socket, ...named, ...rest })
  try {
    await settled(secured, 'secureConnect', allowedMs)
    return secured.getProtocol()?.replace('v', ' ') ?? 'TLS'
  } catch (error) {
    // Old MySQL servers have only versions of TLS that nobody takes any more.
    if (config.engine === 'mysql' && effectiveTlsMode(config) === 'prefer') return undefined
    throw error
  } finally {
    secured.on('error', () => {}) // closing the socket may cause one
    secured.destroy()
  }
}

async function askPostgres(socket: Duplex, allowedMs: number): Promise<boolean> {
  socket.write(Buffer.from([0, 0, 0, 8, 0x04, 0xd2, 0x16, 0x2f]))
  const answer = (await settled(socket, 'data', allowedMs)).toString('latin1', 0, 1)
  if (answer === 'S' || answer === 'N') return answer === 'S'
  throw errorWithCode('WRONG_SERVICE', 'There was an error establishing an SSL connection')
}

const MYSQL_TLS = 0x0800
const MYSQL_CAPABILITIES = MYSQL_TLS | 0x0200 | 0x8000 | 0x80000

async function askMysql(socket: Duplex, allowedMs: number): Promise<boolean> {
  const packet = await settled(socket, 'data', allowedMs)
  const greeting = packet.subarray(4)
  if (greeting[0] === 0xff) {
    const text = greeting.toString('utf8', 3).replace(/^#.{5}/, '')
    throw Object.assign(new Error(text), { errno: greeting.readUInt16LE(1), sqlState: 'HY000' })
  }
  const afterVersion = greeting.indexOf(0) + 1
  const capabilities = afterVersion + 13 // behind the thread's id and the first half of the salt
  if (greeting[0] !== 10 || greeting.length < capabilities + 2) {
    throw errorWithCode('WRONG_SERVICE', 'This is no MySQL greeting')
  }
  if (!(greeting.readUInt16LE(capabilities) & MYSQL_TLS)) return false
  const request = Buffer.alloc(36)
  request.set([32, 0, 0, 1])
  request.writeUInt32LE(MYSQL_CAPABILITIES, 4)
  request.writeUInt32LE(0xffffff, 8)
  request[12] = 45 // utf8mb4
  socket.write(request)
  return true
}

/** Resolves to the event's value. Rejects on a failure, an end or a long silence. */
function settled(
  socket: Duplex | TLSSocket,
  event: 'data' | 'secureConnect',
  allowedMs: number,
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const fail = (code: string) => () => {
      finish()
      reject(Object.assign(new Error(`TLS handshake ${code}`), { code }))
    }
    const deadline = setTimeout(fail('ETIMEDOUT'), allowedMs)
    const ended = fail('ECONNRESET')
    const succeeded = (value: Buffer) => {
      finish()
      resolve(value)
    }
    const failed = (error: Error) => {
      finish()
      reject(error)
    }
    const finish = () => {
      clearTimeout(deadline)
      socket.off(event, succeeded).off('error', failed).off('close', ended).off('end', ended)
      if (event === 'data') socket.pause()
    }
    socket.on(event, succeeded).on('error', failed).on('close', ended).on('end', ended)
  })
}
