// Redis servers for the tests of its driver: connection settings for each of them, a client to prepare and
// to check with, and a relay that turns a server into an older one or one with modules.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { Redis } from 'ioredis'
import { freePort } from '../../scripts/free-port.mjs'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { atEnd } from './at-end'
import { servers } from './servers'

export type Address = Pick<ConnectionConfig, 'host' | 'port' | 'user' | 'password'>

export function redisConfig(
  { host, port, user, password }: Address,
  settings: Partial<ConnectionConfig> = {},
): ConnectionConfig {
  return {
    id: 'test',
    name: 'Test',
    engine: 'redis',
    ssl: false,
    readOnly: false,
    host,
    port,
    user,
    password,
    database: '0',
    ...settings,
  }
}

/** Test files share the servers: each takes a database of its own, which is emptied first. */
export async function openRedis(address: Address = servers.redis, db = 0): Promise<Redis> {
  const { host, port, password } = address
  const redis = new Redis({ host, port, password, db })
  atEnd(() => redis.disconnect())
  await redis.flushdb()
  return redis
}

/**
 * Starts a server with these settings and without a password, for tests that would disturb the shared ones.
 */
export async function startOwnRedis(...settings: readonly string[]): Promise<Address> {
  const port = await freePort()
  const common = ['--port', String(port), '--bind', '127.0.0.1', '--save', '']
  const server = spawn('redis-server', [...common, ...settings], { stdio: 'ignore' })
  atEnd(() => server.kill('SIGKILL'))
  return { host: '127.0.0.1', port, user: '', password: '' }
}

export interface RedisRelay {
  readonly address: Address
  /** The server runs the next command of this name, but its answer never arrives. */
  loseAnswerTo(command: string): void
  /** From now on it takes connections and commands, and never answers. */
  hang(): void
  stop(): void
}

/** `translate` replaces commands on their way to the server. */
export async function startRedisRelay(
  server: Address,
  translate: (words: string[]) => string[] = (words) => words,
): Promise<RedisRelay> {
  let lost: string | undefined
  let hangs = false
  const sockets = new Set<Socket>()
  const listener = createServer((near) => {
    const far = connect(server.port, server.host)
    for (const socket of [near, far]) {
      sockets.add(socket)
      socket.on('error', () => {}).on('close', () => sockets.delete(socket))
    }
    far.pipe(near)
    let received = ''
    near.on('close', () => far.destroy())
    near.on('data', (chunk) => {
      if (hangs) return
      const { commands, rest } = parseCommands(received + chunk.toString('latin1'))
      received = rest
      for (const words of commands) {
        if (words[0]?.toUpperCase() === lost) {
          lost = undefined
          far.unpipe(near)
          far.once('data', () => near.destroy()).resume()
        }
        far.write(Buffer.from(formatCommand(translate(words)), 'latin1'))
      }
    })
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  const stop = () => {
    listener.close()
    for (const socket of sockets) socket.destroy()
  }
  atEnd(stop)
  const { port } = listener.address() as AddressInfo
  return {
    address: { ...server, host: '127.0.0.1', port },
    loseAnswerTo: (command) => void (lost = command),
    hang: () => void (hangs = true),
    stop,
  }
}

/** No JSON module can be had here, so a relay keeps the documents of these keys as texts. */
export function startJsonRelay(server: Address, documents: readonly string[]): Promise<RedisRelay> {
  return startRedisRelay(server, (words) => {
    const [name, key = '', ...args] = words
    if (name === 'JSON.GET') return ['GET', key]
    if (name === 'JSON.SET') return ['SET', key, ...args.slice(1)]
    if (name === 'EVAL') {
      return [name, jsonInScripts(documents) + key.replaceAll('redis.pcall(', 'jsonCall('), ...args]
    }
    const asksForType = name === 'TYPE' && documents.includes(key)
    return asksForType ? ['EVAL', "return redis.status_reply('ReJSON-RL')", '0'] : words
  })
}

const jsonInScripts = (documents: readonly string[]) => `
local isDocument = {${documents.map((key) => `['${key}'] = true`).join()}}
local function jsonCall(name, key, ...)
  if name == 'TYPE' and isDocument[key] then return {ok = 'ReJSON-RL'} end
  if name == 'JSON.GET' then return redis.pcall('GET', key) end
  if name == 'JSON.SET' then return redis.pcall('SET', key, select(2, ...)) end
  return redis.pcall(name, key, ...)
end`

/**
 * The servers here know no expiry of single hash fields, as newer ones do. A relay keeps the times in keys of their
 * own, named after the field; HSET in a script ends the expiry, as it does there.
 */
export function startFieldExpiryRelay(server: Address): Promise<RedisRelay> {
  return startRedisRelay(server, (words) => {
    const [name, key = '', ...args] = words
    if (name === 'HPEXPIRETIME') return ['MGET', `expiry:${args.at(-1)!}`]
    if (name === 'HPEXPIREAT') return ['SET', `expiry:${args.at(-1)!}`, args[0]!]
    if (name !== 'EVAL') return words
    return [name, expiryInScripts + key.replaceAll('redis.pcall(', 'expiringCall('), ...args]
  })
}

const expiryInScripts = `
local function expiringCall(name, key, ...)
  local args = {...}
  local expiry = 'expiry:' .. tostring(args[#args])
  if name == 'HPEXPIRETIME' then return {tonumber(redis.pcall('GET', expiry) or -1)} end
  if name == 'HPEXPIREAT' then return redis.pcall('SET', expiry, args[1]) end
  if name == 'HSET' then redis.pcall('DEL', 'expiry:' .. args[1]) end
  return redis.pcall(name, key, ...)
end`

/** In Latin-1, so that every character is one byte. */
function parseCommands(text: string): { commands: string[][]; rest: string } {
  const commands: string[][] = []
  let rest = text
  for (;;) {
    const words: string[] = []
    let [, count] = /^\*(\d+)\r\n/.exec(rest) ?? []
    let position = rest.indexOf('\n') + 1
    for (let missing = Number(count); missing > 0; missing--) {
      const [header = '', length] = /^\$(\d+)\r\n/.exec(rest.slice(position, position + 20)) ?? []
      const start = position + header.length
      position = start + Number(length) + 2
      if (!header || rest.length < position) count = undefined
      else words.push(rest.slice(start, position - 2))
    }
    if (count === undefined) return { commands, rest }
    commands.push(words)
    rest = rest.slice(position)
  }
}

function formatCommand(words: string[]): string {
  return `*${words.length}\r\n${words.map((word) => `$${word.length}\r\n${word}\r\n`).join('')}`
}
