/*
 * Runs a worker against a real cluster of three servers and checks what its requests answer while
 * nodes are whole, cut off, hanging or only partly reachable. The tests share that worker and one
 * direct client per node; the direct clients cause the faults and count keys without the worker's
 * routing. Before each test all nodes are emptied and the worker connects anew. To disturb the
 * first node, a test has the cluster announce a relay in its place and connects once more.
 * Settings of the servers outlive a test, so hooks undo them when it finishes.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { Redis } from 'ioredis'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import {
  openRedis,
  redisConfig,
  startRedisRelay,
  type RedisRelay,
} from '../../../tests/support/redis'
import { servers } from '../../../tests/support/servers'
import { startWorker, type TestWorker } from '../../../tests/support/worker'

const [first] = servers.redisCluster
const connection = redisConfig(first!)

let worker: TestWorker
let nodes: Redis[]
// Promise.all keeps the order, so nodes[i] is the direct client of servers.redisCluster[i]. Tests
// that pick a node by its index rely on this.
beforeAll(async () => {
  worker = await startWorker()
  nodes = await Promise.all(servers.redisCluster.map((node) => openRedis(node)))
})
beforeEach(async () => {
  await Promise.all(nodes.map((node) => node.flushall()))
  await worker.ask('connect', { config: connection })
})
afterAll(() => worker.stop())

const command = async (...parts: string[]) =>
  (await worker.ask('redisCommand', { parts })).result.reply
/**
 * Asks the nodes themselves, so that a deletion which missed one of them shows up even if the
 * worker reports success.
 */
const countKeys = async () =>
  (await Promise.all(nodes.map((node) => node.dbsize()))).reduce((sum, size) => sum + size, 0)
const fill = async (count: number) => {
  const numbers = Array.from({ length: count }, (_, index) => index)
  await Promise.all(numbers.map((n) => command('SET', `key:${n}`, 'x')))
}

test('is reached through some of its nodes, and says why not', async () => {
  const [, ...others] = servers.redisCluster
  // The first node is left out of the list, so the worker has to learn of it from the two others.
  const host = `cluster://${others.map(({ host, port }) => `${host}:${port}`).join(', ')}`
  const config = redisConfig(first!, { host })
  await worker.ask('connect', { config })
  await fill(10)
  expect((await worker.ask('redisOverview', {})).info).toMatchObject({
    mode: 'cluster',
    dbCount: 1,
    keyspace: [{ db: 0, keys: 10, expires: 0 }],
  })
  // The refusal of the server has to come through, and not merely the news that no node could be
  // joined.
  const wrong = worker.ask('connect', { config: { ...config, password: 'wrong' } })
  await expect(wrong).rejects.toThrow('WRONGPASS')
})

test('pages through the keys of all nodes, and deletes them wherever they are', async () => {
  await fill(300)
  const found: string[] = []
  // '0' both starts a scan and marks its end, so the loop must ask once before it looks at the
  // cursor.
  let cursor = '0'
  let pages = 0
  do {
    const { result } = await worker.ask('redisScan', { cursor, count: 20, minResults: 70 })
    found.push(...result.keys.map(({ key }) => key))
    cursor = result.cursor
    pages++
  } while (cursor !== '0')
  expect(pages).toBeGreaterThan(3)
  // SCAN may return a key more than once, so only the distinct ones are counted.
  expect(new Set(found).size).toBe(300)
  expect((await worker.ask('redisOverview', {})).info.keyspace).toEqual([
    { db: 0, keys: 300, expires: 0 },
  ])
  expect((await worker.ask('redisAnalyze', {})).result.scanned).toBe(300)

  const named = (await worker.ask('redisScan', { match: 'key:7' })).result
  expect(named.keys.map(({ key }) => key)).toEqual(['key:7'])

  const { result } = await worker.ask('redisBulkDelete', { keys: found.slice(0, 100) })
  expect(result.deleted).toHaveLength(100)
  // Without dryRun: false this would only be a preview. Of the 300 keys, 100 are gone by name,
  // which leaves 200 for the pattern.
  const byPattern = { match: 'key:*', dryRun: false }
  expect((await worker.ask('redisDeleteByPattern', byPattern)).result.deleted).toBe(200)
  expect(await countKeys()).toBe(0)
})

test('a command without a key goes to the same node each time, and a flush to all', async () => {
  const ids = new Set<unknown>()
  for (let n = 0; n < 20; n++) ids.add(await command('CLUSTER', 'MYID'))
  expect(ids.size).toBe(1)

  await fill(100)
  // Who reads a count must know that it is not the whole one.
  const { result } = await worker.ask('redisCommand', { parts: ['DBSIZE'] })
  // A reply to DBSIZE covers one node only. The direct client with the same port gives the number
  // that this node must have reported.
  const counted = nodes.find(({ options }) => `127.0.0.1:${options.port}` === result.node)
  expect(result.reply).toBe(await counted?.dbsize())
  expect(await command('flushall')).toBe('OK')
  expect(await countKeys()).toBe(0)
})

test('a node whose connection broke is not left out', async () => {
  await fill(100)
  // toSorted makes a copy, since other tests depend on the order of the shared array.
  const last = nodes.toSorted((a, b) => a.options.port! - b.options.port!).at(-1)!
  // SKIPME spares the direct client that sends this; the worker's ordinary connections to the node
  // are closed.
  await last.call('CLIENT', 'KILL', 'TYPE', 'normal', 'SKIPME', 'yes')
  expect(await command('PING')).toBe('PONG') // from another one
  // More results are wanted than there are keys, so that a single request goes through all nodes.
  // Two run at once, and both have to wait for the broken one to be back.
  const scan = () => worker.ask('redisScan', { minResults: 1_000 })
  const scans = await Promise.all([scan(), scan()])
  expect(scans.map(({ result }) => result.keys.length)).toEqual([100, 100])
  await command('FLUSHALL')
  expect(await countKeys()).toBe(0)
})

/** Where the cluster sends whoever asks for its first node. */
async function announceFirst(port: number): Promise<void> {
  await nodes[0]!.config('SET', 'cluster-announce-port', String(port))
  // The nodes pass the new port on among themselves, which takes a moment. If a test went on
  // earlier, the worker could ask a node that still names the old port, and would get past the
  // relay.
  const slots = () => Promise.all(nodes.map(async (node) => String(await node.cluster('SLOTS'))))
  const isKnown = (text: string) => text.includes(String(port))
  await expect.poll(async () => (await slots()).every(isKnown)).toBe(true)
}

/** The first node is reached through this relay, until the test is over. */
async function announceRelay(): Promise<RedisRelay> {
  const relay = await startRedisRelay(first!)
  // Registered before the port is changed, so that it is also put back if the announcement fails
  // halfway.
  onTestFinished(() => announceFirst(first!.port))
  await announceFirst(relay.address.port)
  return relay
}

test('a write whose answer was lost is not sent again', async () => {
  const relay = await announceRelay()
  // The connection from beforeEach is older than the announcement. This one enters by the second
  // node and is led to the first through the relay.
  await worker.ask('connect', { config: redisConfig(servers.redisCluster[1]!) })
  relay.loseAnswerTo('RPUSH')
  await expect(command('RPUSH', 'bar', 'x')).rejects.toThrow('Connection is closed')
  // One entry means that the server ran the command once although its answer never came. A second
  // attempt would have made it 2.
  expect(await command('LLEN', 'bar')).toBe(1)
})

test('a cluster that has lost a node can still be joined, also by whoever knew only that one', async () => {
  const relay = await announceRelay()
  const lost = redisConfig(relay.address)
  // This connection has to succeed before the relay stops: afterwards the address leads nowhere,
  // and the worker can know the other nodes only from here.
  await worker.ask('connect', { config: lost })
  relay.stop()
  // Which node is asked first is left to chance.
  for (let attempt = 0; attempt < 8; attempt++) {
    // Even attempts use the dead address and odd ones a living node, so each gets four tries.
    const config = attempt % 2 === 0 ? lost : redisConfig(servers.redisCluster[1]!)
    await worker.ask('connect', { config })
    expect((await worker.ask('redisOverview', {})).info).toMatchObject({ dbCount: 1 })
    await worker.ask('redisSubscribe', { channel: 'news' })
  }
})

test('a cluster that is not whole is joined later', async () => {
  const slot = 16_000 // of the last node
  const giveBack = () => nodes[2]!.cluster('ADDSLOTS', slot).catch(() => {}) // it has it already
  const states = () => Promise.all(nodes.map(async (node) => String(await node.cluster('INFO'))))
  // By default a cluster reports "fail" as soon as one slot has no owner. Each node judges for
  // itself, so all of them have to agree before the test goes on.
  const areAll = async (state: string) =>
    (await states()).every((info) => info.includes(`cluster_state:${state}`))
  onTestFinished(async () => {
    await giveBack()
    await expect.poll(() => areAll('ok')).toBe(true)
  })
  const takeAway = async () => {
    // The owner comes first, so that it no longer claims the slot while the others forget it.
    // DELSLOTS fails on a node that has already dropped it, which does no harm here.
    for (const node of nodes.toReversed()) await node.cluster('DELSLOTS', slot).catch(() => {})
  }
  await takeAway()
  // What its owner told the others just before may still arrive, and would give it back to them.
  await pause(200)
  await takeAway()
  await expect.poll(() => areAll('fail')).toBe(true)
  await worker.ask('connect', { config: connection })
  const partOf = async () => (await worker.ask('redisOverview', {})).info.partOf
  // The worker stays with the one node it dialled, and says how many there are in all.
  expect(await partOf()).toEqual({ nodes: 1, allNodes: 3 })
  await giveBack()
  // No new connect is sent: the worker has to notice by itself that the cluster is whole again.
  await expect.poll(partOf).toBeUndefined()
})

test('there is one database, and nothing that waits', async () => {
  const request = worker.ask('redisGetKey', { key: 'a', opts: { db: 3 } })
  await expect(request).rejects.toThrow('Redis Cluster has a single database (db0)')
  // BlockingCommand refuses this before it opens a connection of its own.
  await expect(command('BLPOP', 'a', '1')).rejects.toThrow('not supported on cluster connections')
})

test('messages reach a listener from every node', async () => {
  await worker.ask('redisSubscribe', { channel: 'news' })
  // Nodes pass published messages on to each other, so a single subscription hears all three.
  for (const [index, node] of nodes.entries()) await node.publish('news', String(index))
  await expect.poll(() => worker.events.length).toBe(3)
})

test('behind a forwarded port it stays with the one server that is reached, and says so', async () => {
  // This relay is not announced. Its loopback port is missing from the addresses of the cluster,
  // so reachesAnnouncedNodes returns false and the other nodes are left alone.
  const { address } = await startRedisRelay(first!)
  await worker.ask('connect', { config: redisConfig(address) })
  const { info } = await worker.ask('redisOverview', {})
  expect(info).toMatchObject({ mode: 'cluster', dbCount: 1, partOf: { nodes: 1, allNodes: 3 } })
  await expect(command('GET', 'foo')).rejects.toThrow('belongs to another node of the cluster')
})

test('a connection that names another database, and may not ask for the state of the server', async () => {
  const user = { user: 'careful', password: 'pw' }
  const rights = ['on', '>pw', '~*', '&*', '+@all', '-@dangerous']
  // Nodes do not share their users, so each one has to be given this account.
  await Promise.all(nodes.map((node) => node.acl('SETUSER', 'careful', ...rights)))
  onTestFinished(async () => {
    await Promise.all(nodes.map((node) => node.acl('DELUSER', 'careful')))
  })
  await fill(30)
  const { host, port } = first!
  for (const address of [host, `cluster://${host}:${port}`]) {
    const config = redisConfig({ ...first!, ...user }, { host: address, database: '3' })
    await worker.ask('connect', { config })
    const { info } = await worker.ask('redisOverview', {})
    expect(info).toMatchObject({ mode: 'cluster', dbCount: 1, isKeyspaceUnknown: true })
    const { keys } = (await worker.ask('redisScan', { minResults: 1_000 })).result
    expect(keys).toHaveLength(30)
  }
})

test.each([
  ['__keyevent@0__:set', false],
  ['__key*__:set', true],
])('%s tells of the keys of all nodes, once that was switched on', async (channel, pattern) => {
  onTestFinished(async () => {
    await Promise.all(nodes.map((node) => node.config('SET', 'notify-keyspace-events', '')))
  })
  // Empties the array in place, because the worker's events go on arriving in this same one.
  worker.events.length = 0
  await worker.ask('redisSubscribe', { channel, pattern })
  // The setting stands second, so it must be recognised behind another parameter. It also has to
  // reach each node, since a node reports only its own keys.
  await command('CONFIG', 'SET', 'maxmemory-samples', '5', 'notify-keyspace-events', 'EA')
  await fill(30)
  const changed = () =>
    worker.events.flatMap((event) =>
      event.kind === 'redisPubsub' && event.message.subscription === channel
        ? [event.message.message]
        : [],
    )
  await expect.poll(() => new Set(changed()).size).toBe(30)
  await worker.ask('redisUnsubscribe', { channel, pattern })
})

test('the keys of the nodes that live are listed, and it is said that others are missing', async () => {
  const relay = await announceRelay()
  await worker.ask('connect', { config: redisConfig(servers.redisCluster[1]!) })
  await fill(100)
  const scan = async () => (await worker.ask('redisScan', { minResults: 1_000 })).result
  expect(await scan()).not.toHaveProperty('silentNodes')
  relay.stop()
  const { keys, silentNodes, cursor } = await scan()
  // Only the relay has stopped. The direct client still reaches the first node, whose keys must be
  // left out of the expected number.
  const [, ...alive] = await Promise.all(nodes.map((node) => node.dbsize()))
  expect(keys).toHaveLength(alive.reduce((sum, size) => sum + size, 0))
  expect([silentNodes, cursor]).toEqual([[`127.0.0.1:${relay.address.port}`], '0'])
  const { result } = await worker.ask('redisAnalyze', { sampleCap: 1_000 })
  expect(result).toMatchObject({ scanned: keys.length, silentNodes })
  const matching = { match: 'key:*', limit: 1_000, dryRun: true }
  const preview = await worker.ask('redisDeleteByPattern', matching)
  expect(preview.result).toMatchObject({ matched: keys.length, silentNodes })
  // The deletion is handed the preview of the dry run. Keys on the silent node count neither as
  // deleted nor as failed.
  const found = { ...matching, dryRun: false, preview: preview.result.preview! }
  const deletion = await worker.ask('redisDeleteByPattern', found)
  expect(deletion.result).toMatchObject({ deleted: keys.length, failed: 0 })
  const onSilentNode = 'bar'
  for (const words of [['GET'], ['SET', 'x']] as const) {
    const [name, ...value] = words
    const outcome = command(name, onSilentNode, ...value)
    // A lost read has done nothing, but a write may have run before the connection broke, so its
    // message must leave that open.
    const doubt = name === 'SET' ? 'may or may not' : 'does not answer.'
    await expect(outcome).rejects.toMatchObject({
      message: expect.stringContaining(doubt),
      reply: expect.not.objectContaining({ fatal: expect.anything() }), // the others go on
    })
  }
  // Whichever of them is asked first.
  for (const question of ['PING', 'INFO'])
    expect(await command(question)).toMatch(/PONG|redis_mode/)
})

test('a node that hangs is named within seconds, and nobody waits for it twice', async () => {
  const relay = await announceRelay()
  await worker.ask('connect', { config: redisConfig(servers.redisCluster[1]!) })
  await fill(30)
  // Unlike a stopped relay, a hanging one breaks no connection, so only a time limit can reveal
  // it.
  relay.hang()
  const start = performance.now()
  const preview = await worker.ask('redisDeleteByPattern', { match: 'key:*' })
  const { info } = await worker.ask('redisOverview', {})
  expect(performance.now() - start).toBeLessThan(9_000)
  const silentNodes = [`127.0.0.1:${relay.address.port}`]
  expect(preview.result).toMatchObject({ dryRun: true, silentNodes })
  expect(info).toMatchObject({ partOf: { nodes: 2, allNodes: 3 }, silentNodes })
  const onSilentNode = 'bar'
  const reading = worker.ask('redisGetKey', { key: onSilentNode })
  await expect(reading).rejects.toThrow(`${silentNodes[0]}, the node of the cluster that holds`)
  // Here the message has to rule out that the write ran, unlike the SET to the stopped relay
  // above.
  await expect(command('SET', onSilentNode, 'x')).rejects.toThrow('Nothing was changed.')
  // 'foo' was never set, yet it is listed as deleted: what counts is that the key is gone.
  const deletion = await worker.ask('redisBulkDelete', { keys: [onSilentNode, 'foo'] })
  expect(deletion.result).toMatchObject({ deleted: ['foo'], failed: [{ key: onSilentNode }] })
})

test('subscriptions do not wait for a node that is lost', async () => {
  const relay = await announceRelay()
  await worker.ask('connect', { config: redisConfig(servers.redisCluster[1]!) })
  const [set, del] = ['set', 'del'].map((name) => ({
    channel: `__keyevent@0__:${name}`,
    pattern: false,
  }))
  await worker.ask('redisSubscribe', set!)
  relay.stop()
  const isTold = () =>
    worker.events.some((event) => event.kind === 'redisPubsub' && event.message.isCutOff)
  // Waits until the loss is noticed, so that the requests below meet a node already known to be
  // missing.
  await expect.poll(isTold).toBe(true)
  await worker.ask('redisSubscribe', del!)
  await worker.ask('redisUnsubscribe', set!)
  await worker.ask('redisSubscribe', { channel: 'news', pattern: false })
  await Promise.all(nodes.map((node) => node.call('CLIENT', 'KILL', 'TYPE', 'pubsub')))
  // Redis keeps no messages for absent listeners, so each poll publishes again until the worker
  // has resubscribed.
  const isHeard = async () => {
    await nodes[1]!.publish('news', 'from another node')
    return worker.events.some(
      (event) => event.kind === 'redisPubsub' && event.message.message === 'from another node',
    )
  }
  await expect.poll(isHeard, { timeout: 5_000 }).toBe(true)
})

test('key events come from the masters that live, and from those that take over', async () => {
  const relay = await announceRelay()
  await worker.ask('connect', { config: redisConfig(servers.redisCluster[1]!) })
  relay.stop()
  const setting = command('CONFIG', 'SET', 'notify-keyspace-events', 'EA')
  await expect(setting).rejects.toThrow(
    `2 of 3 nodes ran it. 127.0.0.1:${relay.address.port}: does not answer`,
  )
  // Goes past the relay, so that the first node already sends key events when the worker finds it
  // again.
  await nodes[0]!.config('SET', 'notify-keyspace-events', 'EA')
  onTestFinished(async () => {
    await Promise.all(nodes.map((node) => node.config('SET', 'notify-keyspace-events', '')))
  })
  worker.events.length = 0
  await worker.ask('redisSubscribe', { channel: '__keyevent@0__:*', pattern: true })
  const isTold = (text: string) =>
    worker.events.some((event) => event.kind === 'redisPubsub' && event.message.message === text)
  const silence = `No messages come from 127.0.0.1:${relay.address.port}, which does not answer.`
  await expect.poll(() => isTold(`${silence} Ketrel keeps trying.`)).toBe(true)
  // Each key lives on another node.
  const [onFirst, ...onOthers] = ['b', 'c', 'a']
  // The index is shifted by one because the first node is skipped: nodes[1] gets 'c' and nodes[2]
  // gets 'a'. Elsewhere the write would be answered with MOVED.
  await Promise.all(onOthers.map((key, index) => nodes[index + 1]!.set(key, 'x')))
  await expect.poll(() => onOthers.every(isTold)).toBe(true)

  // With its own port announced again, the first node can be reached without the relay. The worker
  // must start listening there unasked.
  await announceFirst(first!.port)
  const isHeard = async () => {
    await nodes[0]!.set(onFirst!, 'x')
    return isTold(onFirst!)
  }
  await expect.poll(isHeard).toBe(true)
})
