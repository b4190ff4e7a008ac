// How often is a password sent that was changed on the server, when nobody presses anything?

import { once } from 'node:events'
import { connect, createServer, type AddressInfo } from 'node:net'
import { Redis } from 'ioredis'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { clickhouseConfig } from '../../../tests/support/clickhouse'
import { mysqlConfig, runOnMariaDb } from '../../../tests/support/mariadb'
import { startOpenSearch } from '../../../tests/support/opensearch-server'
import { redisConfig, type Address } from '../../../tests/support/redis'
import { runOnPostgres, servers } from '../../../tests/support/servers'
import { openTestStore } from '../../../tests/support/store'
import { postgresConfig, workerScript } from '../../../tests/support/worker'
import { startHelper } from '../../desktop/system/helper-process'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import type { SentRequest } from '../../shared/protocol/worker-request'
import { DatabaseSession } from '../session/database-session'
import { WorkerSupervisor } from '../worker/worker-supervisor'
import { createConnectionServices } from './create-connection-services'

/**
 * One worker, store and session serve all the cases below. Each case therefore replaces the
 * session and has to clear what an earlier one left in `push`.
 */
const worker = new WorkerSupervisor((entry) => startHelper(entry, 'ketrel-db-worker'))
const store = openTestStore()
const connections = createConnectionServices({ ...store, askHostKey: async () => true })
const push = vi.fn()
const session = new DatabaseSession({ worker, ...store, connections, push })

beforeAll(async () => worker.start(await workerScript()))
afterAll(() => worker.stop())

/**
 * The time limit does more than end a slow query: with one above zero, `recoveryPolicy` answers
 * 'retry' for a sideband query. A look that meets a dead connection may thus be sent again, which
 * takes a new login.
 */
const ask = { kind: 'sidebandQuery', sql: 'SELECT 1', timeoutMs: 5_000 } as const
/**
 * Random, so that a run finds neither a user nor log entries of an earlier one.
 */
const user = `hosted_${crypto.randomUUID().slice(0, 8)}`

interface Hosted {
  readonly config: ConnectionConfig
  readonly opened?: readonly SentRequest[] // what makes further logins necessary
  readonly look: SentRequest // as a screen sends it again and again
  /** Changes the password, and ends all sessions that the old one has opened. */
  changePassword(): Promise<unknown>
  refusals(): number | Promise<number> // on the server that had most
}

const engines: Record<string, () => Promise<Hosted>> = {
  // The admin statements go straight to the server and only the session goes through the counting
  // listener, so the refusals counted are the session's own.
  async postgres() {
    const admin = (sql: string) => runOnPostgres('postgres18', 'postgres', sql)
    await admin(`CREATE ROLE ${user} LOGIN PASSWORD 'old'`)
    const line = await count(servers.postgres18, /password authentication failed/g)
    return {
      config: postgresConfig('postgres18', 'postgres', { ...line.address, user, password: 'old' }),
      look: ask,
      // The password changes before the sessions end. The other way round, a quick reconnect could
      // still log in with the old one and nothing would be refused.
      changePassword: () =>
        admin(
          `ALTER ROLE ${user} PASSWORD 'new';
           SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE usename = '${user}'`,
        ),
      refusals: line.refusals,
    }
  },
  async mysql() {
    await runOnMariaDb(undefined, `CREATE USER ${user} IDENTIFIED BY 'old'`)
    const line = await count(servers.mariadb, /Access denied/g)
    return {
      config: mysqlConfig('', { ...line.address, user, password: 'old' }),
      look: ask,
      changePassword: () =>
        runOnMariaDb(undefined, `ALTER USER ${user} IDENTIFIED BY 'new'`, `KILL USER ${user}`),
      refusals: line.refusals,
    }
  },
  redis: () => redisOn([servers.redis], false),
  'a redis cluster': () => redisOn(servers.redisCluster, true),
  // Nothing changes on the server here. The listener swaps the login inside the requests: at first
  // `sent` is the real password and the swap has no effect, later it is as many dashes. A password
  // of 6 characters becomes 6 dashes, so the Base64 text keeps its length too.
  async clickhouse() {
    const { user, password } = servers.clickhouse
    const login = (word: string) => Buffer.from(`${user}:${word}`).toString('base64')
    let sent = password
    const line = await count(servers.clickhouse, /AUTHENTICATION_FAILED/g, (request) =>
      request.replace(login(password), login(sent)),
    )
    return {
      config: clickhouseConfig('default', line.address),
      look: ask,
      changePassword: async () => (sent = password.replace(/./g, '-')),
      refusals: line.refusals,
    }
  },
  // Refusals are the requests that arrive after the change, since from then on a 401 stands before
  // the other answers. With 7 requests asked before and 9 at the end, that makes 2.
  async opensearch() {
    const { config, answers, asked } = await startOpenSearch()
    let askedBefore = 0
    return {
      config,
      look: { kind: 'osOverview' },
      async changePassword() {
        askedBefore = asked.length
        answers.unshift([/./, { status: 401, text: 'Unauthorized' }])
      },
      refusals: () => asked.length - askedBefore,
    }
  },
}

// The server is set up inside the test because `onTestFinished`, which the helpers call, needs a
// running one. Twelve looks with pauses of 250 ms take at least three seconds, so a login with
// each look would go far beyond two refusals.
test.each(Object.keys(engines))('%s: a changed password is refused twice at most', async (name) => {
  const { config, opened = [], look, changePassword, refusals } = await engines[name]!()
  await session.serializeSessionChange(() => session.establishSession(config))
  const answer = 'any' as never
  // A failed look becomes a plain value, as the loop has to go on after the first refusal.
  const send = (request: SentRequest) =>
    session.callWorker(request, answer).catch((error: unknown) => error)
  // Opens each connection before the change, so that all of them are lost at once and want to log
  // in again.
  for (const request of [look, ...opened]) await send(request)
  // Without this, a reset told during setup or to an earlier engine could satisfy the last
  // expectation.
  push.mockClear()
  await changePassword()
  for (let looks = 0; looks < 12; looks++) {
    await send(look)
    await new Promise((resolve) => setTimeout(resolve, 250))
  }
  // Guards the limit below: a counter that misses the refusals would pass it with 0.
  expect(await refusals()).toBeGreaterThan(0)
  expect(await refusals()).toBeLessThanOrEqual(2)
  const told = expect.stringContaining('The password was rejected')
  expect(push).toHaveBeenCalledWith('ketrel:worker:reset', told)
})

/** Has a subscription and another database open, each on a connection of its own. */
async function redisOn(nodes: readonly Address[], isCluster: boolean): Promise<Hosted> {
  const admins = nodes.map(({ host, port, password }) => new Redis({ host, port, password }))
  // Nodes of a cluster don't share their ACL users, so each change and each count is made on every
  // node.
  const onEach = <Answer>(ask: (admin: Redis) => Promise<Answer>) => Promise.all(admins.map(ask))
  // Registered before the user is created, so that a setup that fails halfway is cleared away as
  // well.
  onTestFinished(async () => {
    await onEach((admin) => admin.acl('DELUSER', user))
    for (const admin of admins) admin.disconnect()
  })
  await onEach((admin) => admin.acl('SETUSER', user, 'on', '>old', '~*', '&*', '+@all'))
  // Redis joins similar refusals into one log entry, a flat list that begins with 'count' and its
  // number. The counts are therefore added up: entries with 2 and 1 give 3, not 2.
  const refusalsOf = async (admin: Redis) => {
    const log = (await admin.acl('LOG')) as readonly (readonly [string, number, ...unknown[]])[]
    const own = log.filter((entry) => entry.includes(user))
    return own.reduce((sum, [, count]) => sum + count, 0)
  }
  return {
    config: redisConfig({ ...nodes[0]!, user, password: 'old' }),
    opened: [
      { kind: 'redisSubscribe', channel: 'news', pattern: false },
      { kind: 'redisSubscribe', channel: '__keyspace@0__:a', pattern: false },
      ...(isCluster ? [] : [{ kind: 'redisScan', cursor: '0', count: 10, db: 1 } as const]),
    ],
    look: { kind: 'redisOverview' },
    // `>new` alone would add a second password and leave the old one valid, hence `resetpass`. All
    // nodes have the change before the first connection is killed.
    async changePassword() {
      await onEach((admin) => admin.acl('SETUSER', user, 'resetpass', '>new'))
      await onEach((admin) => admin.client('KILL', 'USER', user))
    },
    // The limit holds for each node: 1, 2 and 0 refusals count as 2.
    refusals: async () => Math.max(...(await onEach(refusalsOf))),
  }
}

/** Stands before a server and counts what it says. `translate` keeps the length of what is sent. */
async function count(
  server: { readonly host: string; readonly port: number },
  refusal: RegExp,
  translate = (sent: string) => sent,
) {
  let refusals = 0
  // Latin-1 turns each byte into one character and back, so binary protocols pass unharmed. The
  // pattern needs its `g` flag, with which `match` returns all hits of a chunk, and null for none.
  const listener = createServer((near) => {
    const far = connect(server.port, server.host)
    // A socket error without a listener would end the test process; killed sessions make such
    // errors likely.
    for (const socket of [near, far]) socket.on('error', () => {})
    near.on('data', (data) => far.write(translate(data.toString('latin1')), 'latin1'))
    near.on('close', () => far.destroy())
    far.on('data', (data) => (refusals += data.toString('latin1').match(refusal)?.length ?? 0))
    far.pipe(near)
  })
  await once(listener.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void listener.close())
  const { port } = listener.address() as AddressInfo
  // `refusals` is a function because a plain number would stay at the 0 of this moment.
  return { address: { host: '127.0.0.1', port }, refusals: () => refusals }
}
