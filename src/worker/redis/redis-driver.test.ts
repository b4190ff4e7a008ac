/*
 * Runs the worker's Redis requests against a live server. Requests go through `worker.ask`, while
 * `redis`, a connection of the tests' own, prepares the data, plays the other client and checks
 * what was really stored. Both are shared by all tests, so before each one the database is emptied
 * and the worker connected anew. A test may thus connect the worker to a relay, as another user or
 * read-only without affecting the next.
 */
import type { Redis } from 'ioredis'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest'
import {
  openRedis,
  redisConfig,
  startFieldExpiryRelay,
  startJsonRelay,
  startOwnRedis,
  startRedisRelay,
} from '../../../tests/support/redis'
import { servers } from '../../../tests/support/servers'
import { startWorker, type TestWorker } from '../../../tests/support/worker'
import { tokenizeRedisCommands } from '../../workbench/redis/cli/tokenize-redis-commands'
import type { RedisGetKeyOpts, RedisStreamPage } from '../../shared/redis/records'
import { displayRedisKey, encodeKey } from '../../shared/redis/wire-key'
import type { RedisWriteOp } from '../../shared/redis/write-op'

/**
 * Worker and tests must use the same database: `flushdb` empties only the one that `redis` has
 * selected.
 */
const database = '1'
const connection = redisConfig(servers.redis, { database })

let worker: TestWorker
let redis: Redis
beforeAll(async () => {
  worker = await startWorker()
  redis = await openRedis(servers.redis, Number(database))
})
beforeEach(async () => {
  await redis.flushdb()
  await worker.ask('connect', { config: connection })
})
afterAll(() => worker.stop())

/**
 * Sends words as the command line does and returns the reply in the form the worker gives it for
 * display.
 */
const command = async (...parts: string[]) =>
  (await worker.ask('redisCommand', { parts })).result.reply
const write = (op: RedisWriteOp) => worker.ask('redisWrite', { op })
const getKey = async (key: string, opts?: RedisGetKeyOpts) =>
  (await worker.ask('redisGetKey', { key, opts })).result

/** Seconds, on a machine that may be busy. */
const about = (seconds: number) => expect.closeTo(seconds, -1) as number

/**
 * A byte that UTF-8 never uses, a zero, a line feed and a backslash: decoding as text would lose
 * the first, and escaping must double the last.
 */
const bytes = Buffer.from([0xff, 0x00, 0x0a, 0x5c])
const binaryCell = { $binary: bytes.toString('base64'), $bytes: 4 }

test('reads every type, with bytes that are no text, and finds the keys again by their wire form', async () => {
  await redis.set(bytes, bytes)
  // The byte order mark at the start must survive, though text decoders often drop it.
  await redis.set('text', '\ufeffTäxt', 'EX', 100)
  await redis.rpush('list', 'a', bytes)
  await redis.sadd('set', bytes)
  // JavaScript rounds this number to 9007199254740992 before it is sent, as doubles have no odd
  // integers above 2^53. That is why the score expected below ends in 2.
  await redis.zadd('zset', 1.5, 'low', 9007199254740993, bytes)
  await redis.hset('hash', new Map([[bytes, bytes]]))
  const entry = await redis.xadd('stream', '*', 'field', bytes)
  await redis.xgroup('CREATE', 'stream', 'readers', '0')

  const { keys, cursor } = (await worker.ask('redisScan', { minResults: 100 })).result
  expect(cursor).toBe('0')
  const typeOf = Object.fromEntries(keys.map(({ key, type }) => [key, type]))
  // The wire form of a key that is no text: a zero character as a mark, then the bytes, with
  // unprintable ones as \x and two digits and the backslash doubled.
  const binaryKey = '\0\\xff\\x00\\x0a\\\\'
  const collections = { list: 'list', set: 'set', zset: 'zset', hash: 'hash', stream: 'stream' }
  expect(typeOf).toEqual({ [binaryKey]: 'string', text: 'string', ...collections })

  // Reads each key by the very name the scan returned, so a wire form that did not lead back to
  // the same bytes would give no value here.
  const values = await Promise.all(keys.map(async ({ key }) => [key, (await getKey(key)).value]))
  // Items of the sorted set come by rising score. The group starts at id 0 and has read nothing,
  // so its lag is the one entry there is.
  expect(Object.fromEntries(values)).toEqual({
    [binaryKey]: binaryCell,
    text: '\ufeffTäxt',
    list: { items: ['a', binaryCell], total: 2, offset: 0 },
    set: { items: [binaryCell], total: 1 },
    zset: {
      items: [
        ['low', '1.5'],
        [binaryCell, '9007199254740992'],
      ],
      total: 2,
    },
    hash: { items: [[binaryCell, binaryCell]], total: 1 },
    stream: {
      items: [{ id: entry, fields: [['field', binaryCell]] }],
      total: 1,
      groups: [{ name: 'readers', consumers: 0, pending: 0, lastDeliveredId: '0-0', lag: 1 }],
    },
  })
  // The text takes 8 bytes, short enough for Redis to store it as `embstr`. `freq` is null because
  // the server answers OBJECT FREQ only when it evicts by frequency of use.
  expect(await getKey('text')).toMatchObject({
    type: 'string',
    encoding: 'embstr',
    memoryBytes: expect.any(Number) as number,
    ttlMs: expect.any(Number) as number,
    idleSeconds: about(0),
    freq: null,
    nextCursor: null,
  })
  // For a missing key `readKey` skips the questions about memory and encoding, so those properties
  // must not appear at all.
  expect(await getKey('gone')).toEqual({
    key: 'gone',
    type: 'none',
    ttlMs: null,
    value: null,
    nextCursor: null,
  })
})

// Redis keeps small collections packed and returns them whole from a single scan step. With 1,201
// elements they are past that size, so the cursor really has to carry the reading from page to
// page.
test.each<[string, (key: string) => Promise<unknown>, RedisGetKeyOpts?]>([
  ['a list', (key) => redis.rpush(key, ...numbers)],
  ['a set', (key) => redis.sadd(key, ...numbers)],
  ['a sorted set', (key) => redis.zadd(key, ...numbers.flatMap((n) => [n, n]))],
  [
    'a sorted set from its end',
    (key) => redis.zadd(key, ...numbers.flatMap((n) => [n, n])),
    { reverse: true },
  ],
  [
    'a sorted set by pattern',
    (key) => redis.zadd(key, ...numbers.flatMap((n) => [n, n])),
    { match: '*' },
  ],
  ['a hash', (key) => redis.hset(key, Object.fromEntries(numbers.map((n) => [n, n])))],
  ['a stream', (key) => addEntries(key), {}],
  ['a stream from its end', (key) => addEntries(key), { reverse: true }],
])('pages through %s without missing an element', async (_, fill, opts) => {
  await fill('large')
  const pages: unknown[][] = []
  let cursor: string | null | undefined
  do {
    // The first request must have no cursor at all, since its absence is what marks the first
    // page. Each later one passes on the cursor of the page before, until that is null.
    const page = await getKey('large', { ...opts, count: 500, ...(cursor && { cursor }) })
    const { items, total } = page.value as RedisStreamPage
    expect(total).toBe(1_201)
    pages.push(items)
    cursor = page.nextCursor
  } while (cursor)
  // Ordered types need three pages, of 500, 500 and 201. Scans may put more than `count` on a
  // page, so only more than one is asked for.
  expect(pages.length).toBeGreaterThan(1)
  // Items may be arrays or objects, which a set would tell apart by identity, hence the JSON text.
  // An element that a scan returns twice does no harm; a missing one makes the size fall short.
  expect(new Set(pages.flat().map((item) => JSON.stringify(item))).size).toBe(1_201)
})

/**
 * The table above uses this before its declaration, which works only because it does so inside
 * functions that run after the module has loaded.
 */
const numbers = Array.from({ length: 1_201 }, (_, index) => index)

/**
 * Ids begin at 1-0, as Redis refuses 0-0. Read from the end, the first batch of 25 stops at
 * 1177-0, and the next must start at `1176`, so this also tests the step to an earlier time.
 */
async function addEntries(key: string): Promise<void> {
  const pipeline = redis.pipeline()
  for (const number of numbers) pipeline.xadd(key, `${number + 1}-0`, 'n', number)
  await pipeline.exec()
}

test('a search in a large set takes few round trips, and can be stopped', async () => {
  // Filled in portions of 20,000, to keep the single commands moderate.
  for (let start = 0; start < 200_000; start += 20_000) {
    await redis.sadd('large', ...Array.from({ length: 20_000 }, (_, index) => start + index))
  }
  // The server counts calls since it started, whoever made them, so only the difference between
  // two readings tells something. Before the first SSCAN the line is missing, which counts as 0.
  const scans = async () => {
    const stats = await redis.info('commandstats')
    return Number(/cmdstat_sscan:calls=(\d+)/.exec(stats)?.[1] ?? 0)
  }
  const before = await scans()
  const found = await getKey('large', { match: '*77777' })
  expect((found.value as { items: string[] }).items.sort()).toEqual(['177777', '77777'])
  // `readScanPage` doubles its batches while little matches: 200, 400 and so on to 6,400 cover
  // 12,600 elements in six calls. The rest follows in steps of 10,000, which makes about 25 calls
  // in all.
  expect((await scans()) - before).toBeLessThan(40) // 1,000 in steps of 200
  // Not awaited, so that the cancellation arrives while the search is under way. The members are
  // all digits, so nothing matches and only the cancellation can end it early.
  const search = getKey('large', { match: 'none' })
  await worker.ask('redisCancel', {})
  // A stopped search still resolves, and its cursor is not 0, so it can be continued from there.
  expect(await search).toMatchObject({ nextCursor: expect.stringMatching(/^[1-9]/) as string })
})

test('one key among many is found in a few round trips, also by its exact name', async () => {
  for (let start = 0; start < 100_000; start += 20_000) {
    const pairs = Array.from({ length: 20_000 }, (_, index) => [`user:${start + index}`, ''])
    await redis.mset(...pairs.flat())
  }
  await redis.set(bytes, '1', 'EX', 100)
  await redis.set('a*b', '1')
  // Returns the number of iterations beside the names, since the cases below differ in how the
  // keys are found and not only in which.
  const scan = async (match: string, type?: string) => {
    const page = { match, type, count: 500, minResults: 200, budgetMs: 30_000 }
    const { keys, iterations, cursor } = (await worker.ask('redisScan', page)).result
    return { names: keys.map(({ key }) => key), iterations, cursor }
  }
  const rare = await scan('*:77777')
  expect(rare).toMatchObject({ names: ['user:77777'], cursor: '0' })
  expect(rare.iterations).toBeLessThan(60) // 200 in steps of 500
  // A pattern without wildcards names one key, which can be looked up directly. One iteration and
  // a finished cursor are expected even if the key is missing or of another type.
  const atOnce = { iterations: 1, cursor: '0' }
  expect(await scan('user:77777')).toEqual({ names: ['user:77777'], ...atOnce })
  expect(await scan('user:77777', 'hash')).toEqual({ names: [], ...atOnce })
  // The escaped star stands for itself, so this too is an exact name and not a pattern.
  expect(await scan(String.raw`a\*b`)).toEqual({ names: ['a*b'], ...atOnce })
  // Users type the display form of a key that is no text; the answer must carry its wire form.
  expect(await scan(displayRedisKey(encodeKey(bytes)))).toEqual({
    names: [encodeKey(bytes)],
    ...atOnce,
  })
  expect(await scan('user:none')).toEqual({ names: [], ...atOnce })
})

test('of what is large only a part is read', async () => {
  // Each of these letters takes two bytes, so the string has 1,048,576 bytes: exactly the limit,
  // and still read whole.
  const mebibyte = 'é'.repeat(524_288)
  await redis.set('whole', mebibyte)
  expect((await getKey('whole')).value).toBe(mebibyte)
  // One byte more is over the limit. The preview is then the first 65,536 bytes, which are 32,768
  // letters, while `$bytes` gives the full length. Both sizes in the message round to 1.0 MiB.
  await redis.append('whole', 'x')
  expect((await getKey('whole')).value).toEqual({
    truncated: true,
    sizeBytes: 1_048_577,
    error: 'value too large (1.0 MiB); not fetched (limit 1.0 MiB)',
    preview: { $text: 'é'.repeat(32_768), $bytes: 1_048_577, $truncated: true },
  })

  // Elements of a mebibyte each: sixty-four of them make a page.
  const elements = Array.from({ length: 70 }, (_, index) => String(index % 10).repeat(1_048_576))
  await redis.rpush('list', ...elements)
  const page = await getKey('list')
  // The cursor of a list is the index of the next element. Each element is cut to 65,536 bytes,
  // and 64 such beginnings come to 4 MiB, the limit for a page.
  expect(page).toMatchObject({ nextCursor: '64', byteCapped: true })
  // The element at index 63 repeats the digit 3, so this also checks that the last one shown is
  // the right one.
  expect((page.value as { items: unknown[] }).items[63]).toEqual({
    $text: '3'.repeat(65_536),
    $bytes: 1_048_576,
    $truncated: true,
  })
  expect((await getKey('list', { cursor: '64' })).value).toMatchObject({ offset: 64, total: 70 })
})

test('says what is wrong with a value, and nothing is lost over it', async () => {
  await redis.set('text', 'x')
  await expect(write({ kind: 'listPush', key: 'text', side: 'l', values: ['a'] })).rejects.toThrow(
    'WRONGTYPE',
  )
  // After the mark of the wire form comes a lone backslash, an escape without an end. Such a key
  // must be refused, not read as some other key.
  await expect(getKey('\0\\')).rejects.toThrow('malformed binary key')
  expect(await redis.get('text')).toBe('x')
})

// Each row holds a write, a question for the server and its answer. `about` accepts a difference
// below 5, so `about(100)` means more than 95 and less than 105. A plain `setString` drops the
// expiry, hence -1. Deleting the last field or member removes the key. Values pushed on the left
// go one by one, so the last, `z`, ends up first. `listRem` takes one element unless `count` is 0,
// which takes all equal ones. The renamed field keeps its bytes, which the command line prints
// quoted and escaped.
test.each<[RedisWriteOp, string[], unknown]>([
  [{ kind: 'setString', key: 'text', value: 'new' }, ['TTL', 'text'], -1],
  [{ kind: 'setString', key: 'text', value: 'new', keepTtl: true }, ['TTL', 'text'], about(100)],
  [{ kind: 'setString', key: 'text', value: 'new', ttlSeconds: 60 }, ['TTL', 'text'], about(60)],
  [{ kind: 'hashSet', key: 'hash', field: 'b', value: '2' }, ['HGET', 'hash', 'b'], '2'],
  [{ kind: 'hashDel', key: 'hash', field: 'a' }, ['EXISTS', 'hash'], 0],
  [
    { kind: 'hashRename', key: 'hash', field: 'a', newField: 'b' },
    ['HGETALL', 'hash'],
    ['b', '"\\xff\\x00\\n\\\\"'],
  ],
  [{ kind: 'listPush', key: 'list', side: 'l', values: ['y', 'z'] }, ['LINDEX', 'list', '0'], 'z'],
  [{ kind: 'listSet', key: 'list', index: -1, value: 'end' }, ['LINDEX', 'list', '2'], 'end'],
  [{ kind: 'listRem', key: 'list', value: 'a' }, ['LRANGE', 'list', '0', '-1'], ['b', 'a']],
  [{ kind: 'listRem', key: 'list', value: 'a', count: 0 }, ['LRANGE', 'list', '0', '-1'], ['b']],
  [{ kind: 'setAdd', key: 'new', members: ['a', 'b'] }, ['SCARD', 'new'], 2],
  [{ kind: 'setRem', key: 'set', member: 'a' }, ['EXISTS', 'set'], 0],
  [{ kind: 'zsetAdd', key: 'new', member: 'a', score: 1.5 }, ['ZSCORE', 'new', 'a'], '1.5'],
  [
    { kind: 'streamAdd', key: 'new', id: '5-1', fields: [['a', 'b']] },
    ['XRANGE', 'new', '-', '+'],
    [['5-1', ['a', 'b']]],
  ],
  [{ kind: 'rename', key: 'text', newKey: '\0\\xff' }, ['EXISTS', 'text'], 0],
  [{ kind: 'rename', key: 'text', newKey: 'hash', overwrite: true }, ['TYPE', 'hash'], 'string'],
  [{ kind: 'copy', key: 'text', newKey: 'copy' }, ['TTL', 'copy'], about(100)],
  [
    { kind: 'createKey', key: 'new', keyType: 'zset', value: 'a', score: 2, ttlSeconds: 30 },
    ['TTL', 'new'],
    about(30),
  ],
  [
    { kind: 'createKey', key: 'new', keyType: 'stream', value: 'a', field: 'f' },
    ['XLEN', 'new'],
    1,
  ],
])('%o', async (op, question, answer) => {
  // Filled here and not before each test, as others expect an empty database.
  await fillSmallKeys()
  await write(op)
  expect(await command(...question)).toEqual(answer)
})

// Each row holds a write and part of the message that refuses it. In the second one neither field
// is as it should be: `x` is missing and `a` is taken, and the taken name is what gets reported.
// The last relies on a server without the JSON module.
test.each<[RedisWriteOp, string]>([
  [
    { kind: 'hashRename', key: 'hash', field: 'gone', newField: 'b' },
    'field "gone" no longer exists',
  ],
  [{ kind: 'hashRename', key: 'hash', field: 'x', newField: 'a' }, 'field "a" already exists'],
  [{ kind: 'listRem', key: 'list', value: 'gone' }, 'element not found (the list changed?)'],
  [{ kind: 'rename', key: 'text', newKey: 'hash' }, 'key "hash" already exists'],
  [{ kind: 'copy', key: 'text', newKey: 'hash' }, 'key "hash" already exists'],
  [{ kind: 'copy', key: 'gone', newKey: 'new' }, 'key "gone" does not exist'],
  [{ kind: 'copy', key: 'text', newKey: 'text' }, 'source and destination are the same key'],
  [{ kind: 'createKey', key: 'text', keyType: 'string', value: '' }, 'key "text" already exists'],
  [{ kind: 'createKey', key: 'new', keyType: 'hash', value: '' }, 'a hash needs a first field'],
  [{ kind: 'createKey', key: 'new', keyType: 'zset', value: 'a' }, 'a sorted set needs a score'],
  [{ kind: 'createKey', key: 'new', keyType: 'json', value: '1' }, "unknown command 'JSON.SET'"],
])('%o is refused', async (op, reason) => {
  await fillSmallKeys()
  await expect(write(op)).rejects.toThrow(reason)
  // The four keys of `fillSmallKeys` and no more: a refused copy or creation must not leave a new
  // key behind.
  expect(await redis.keys('*')).toHaveLength(4)
})

// Accounts without scripts take another way through the same checks.
test.each(['with scripts', 'without'])(
  'nothing is written over what another client has stored meanwhile, %s',
  async (way) => {
    // The length of `way` gives each run a user of its own, `writer-12` and `writer-7`.
    const user = { user: `writer-${way.length}`, password: 'pw' }
    const rights = way === 'without' ? ['-@scripting'] : []
    await redis.acl('SETUSER', user.user, 'on', '>pw', '~*', '+@all', ...rights)
    // Users belong to the whole server and outlive `flushdb`. Registered before the checks, the
    // removal also happens when one of them fails.
    onTestFinished(() => void redis.acl('DELUSER', user.user))
    // Only the worker logs in as this user; `redis` keeps its full rights and acts as the other
    // client.
    await worker.ask('connect', { config: { ...connection, ...user } })
    const fill = async () => {
      await redis.flushdb()
      await redis.set('text', 'theirs', 'EX', 100)
      await redis.hset('hash', { a: 'theirs', b: '2' })
      await redis.rpush('list', 'theirs', 'b')
      await redis.sadd('set', 'a', 'b')
      await redis.zadd('zset', 5, 'a', 7, 'b')
    }
    // What the server holds instead of the value the user saw: null if there is nothing, undefined
    // if there was no conflict and the write went through.
    const found = async (op: RedisWriteOp) => (await write(op)).conflict?.now
    // One entry for each of the five keys. The members of a set come in no fixed order, so they
    // are sorted for comparison.
    const contents = async () => [
      ...[await redis.get('text'), await redis.hgetall('hash'), await redis.lrange('list', 0, -1)],
      ...[(await redis.smembers('set')).sort(), await redis.zrange('zset', 0, -1, 'WITHSCORES')],
    ]
    await fill()
    const before = await contents()
    const was = 'seen'
    const hash = { key: 'hash', keyExists: true } as const
    const zset = { key: 'zset', keyExists: true } as const
    // The writes run one after another, and each claims to have seen something that is not there.
    // `was: null` claims that the field did not exist. For the field `gone` it is the other way
    // round, so null is what was found.
    expect([
      await found({ kind: 'setString', key: 'text', value: 'mine', was }),
      await found({ kind: 'hashSet', ...hash, field: 'a', value: 'mine', was }),
      await found({ kind: 'hashSet', ...hash, field: 'a', value: 'mine', was: null }),
      await found({ kind: 'hashDel', ...hash, field: 'gone', was }),
      await found({ kind: 'hashRename', ...hash, field: 'a', newField: 'c', value: 'x', was }),
      await found({ kind: 'listSet', key: 'list', index: 0, value: 'mine', was }),
      await found({ kind: 'zsetAdd', ...zset, member: 'a', score: 1, was: '4' }),
    ]).toEqual(['theirs', 'theirs', 'theirs', null, 'theirs', 'theirs', '5'])
    // These conflicts have no newer value to offer and are thrown as errors. The last two matter
    // most: without `keyExists`, Redis would create the missing hash anew, and SET would replace a
    // set with a string.
    for (const [op, reason] of [
      [
        { kind: 'zsetRename', ...zset, member: 'a', newMember: 'b', score: 5 },
        'member "b" already',
      ],
      [{ kind: 'setRename', key: 'set', member: 'a', newMember: 'b' }, 'member "b" already exists'],
      [
        { kind: 'setRename', key: 'set', member: 'x', newMember: 'y' },
        'member "x" no longer exists',
      ],
      [{ kind: 'hashSet', key: 'gone', field: 'a', value: '1', keyExists: true }, 'was deleted'],
      [{ kind: 'setString', key: 'set', value: '1', keyExists: true }, 'of the type set now'],
    ] as [RedisWriteOp, string][]) {
      await expect(write(op)).rejects.toThrow(reason)
    }
    // Compared only after all the refused writes, so a single one that got through would show
    // here.
    expect(await contents()).toEqual(before)
    expect(await redis.exists('gone')).toBe(0)

    // A counter may have gone on since the user was told, but must still be one.
    const counter = { key: 'text', was: '5', wasNumber: true, keyExists: true } as const
    // `theirs` is no number, so this is a conflict. The values 6 and -7.25 below differ from the 5
    // that was seen, yet are numbers, and are overwritten.
    expect(await found({ kind: 'setString', ...counter, value: '0' })).toBe('theirs')
    for (const now of ['6', '-7.25']) {
      await redis.set('text', now)
      expect(await found({ kind: 'setString', ...counter, value: '0' })).toBeUndefined()
      expect(await redis.get('text')).toBe('0')
    }
    // The counters have replaced the text and its expiry. Both must be back, as the next write has
    // to match the one and keep the other.
    await redis.set('text', 'theirs', 'EX', 100)

    const seen = { was: 'theirs', keyExists: true }
    // The same kinds of write, now with what is really stored, must all go through. Otherwise a
    // check that refuses everything would pass this test.
    for (const op of [
      { kind: 'setString', key: 'text', value: 'mine', keepTtl: true, ...seen },
      { kind: 'hashRename', key: 'hash', field: 'a', newField: 'c', value: 'mine', ...seen },
      { kind: 'listSet', key: 'list', index: 0, value: 'mine', ...seen },
      { kind: 'setRename', key: 'set', member: 'a', newMember: 'c' },
      { kind: 'zsetRename', key: 'zset', member: 'a', newMember: 'c', score: 9, was: '5' },
    ] as RedisWriteOp[]) {
      expect(await found(op)).toBeUndefined()
    }
    // Renaming moves the value: `a` is gone from the hash, the set and the sorted set, and `c` is
    // there instead.
    expect(await contents()).toEqual([
      ...['mine', { b: '2', c: 'mine' }, ['mine', 'b'], ['b', 'c'], ['b', '7', 'c', '9']],
    ])
    expect(await redis.ttl('text')).toEqual(about(100))
  },
)

test.each([
  ['with scripts', '+@all'],
  ['without', '-@scripting'],
])('a hash field keeps its own expiry when it is edited or renamed, %s', async (way, right) => {
  const user = { user: `expiring-${way.length}`, password: 'pw' }
  await redis.acl('SETUSER', user.user, 'on', '>pw', '~*', '+@all', right)
  onTestFinished(() => void redis.acl('DELUSER', user.user))
  // Through this relay, the expiry of a field is found in a plain key, `expiry:` and the field's
  // name. The test can so set and read it directly.
  const { address } = await startFieldExpiryRelay(servers.redis)
  await worker.ask('connect', { config: { ...connection, ...address, ...user } })
  await redis.hset('hash', { otp: '1', name: 'Ada' })
  await redis.set('expiry:otp', 4_102_444_800_123)
  const hash = { key: 'hash', keyExists: true } as const
  // The order matters: the rename must carry over the value and the expiry that the edit before it
  // left. The third write is to a field that has no expiry.
  for (const op of [
    { kind: 'hashSet', ...hash, field: 'otp', value: '2', was: '1' },
    { kind: 'hashRename', ...hash, field: 'otp', newField: 'code' },
    { kind: 'hashSet', ...hash, field: 'name', value: 'Bea', was: 'Ada' },
  ] as RedisWriteOp[]) {
    await write(op)
  }
  expect(await redis.hgetall('hash')).toEqual({ code: '2', name: 'Bea' })
  // The expiry has moved to the new name digit for digit, and the field without one has not gained
  // any.
  expect(await redis.mget('expiry:code', 'expiry:name')).toEqual(['4102444800123', null])
})

/**
 * The cases above depend on these details: `text` has an expiry to keep or lose, the value in
 * `hash` is no text, `list` holds `a` twice to tell one removal from all, and `set` has a single
 * member, so that removing it deletes the key.
 */
async function fillSmallKeys(): Promise<void> {
  await redis.set('text', 'old', 'EX', 100)
  await redis.hset('hash', 'a', bytes)
  await redis.rpush('list', 'a', 'b', 'a')
  await redis.sadd('set', 'a')
}

test('gives keys an expiry and takes it away', async () => {
  await redis.set('text', 'x')
  const setTtl = (seconds: number, mode?: 'pexpire' | 'persist', key = 'text') =>
    worker.ask('redisSetTtl', { key, seconds, mode })
  // With `pexpire` the number counts milliseconds, so 100,000 of them are 100 seconds.
  await setTtl(100_000, 'pexpire')
  expect(await redis.ttl('text')).toEqual(about(100))
  // Without a mode, 0 takes the expiry away, and TTL answers -1. With `pexpire`, 0 is refused
  // below, as Redis would delete the key at once.
  await setTtl(0)
  expect(await redis.ttl('text')).toBe(-1)
  await setTtl(0, 'persist') // again
  await expect(setTtl(0, 'pexpire')).rejects.toThrow('TTL must be positive')
  await expect(setTtl(5, undefined, 'gone')).rejects.toThrow('key "gone" does not exist')
})

test('deletes a key, a list of them, and those that match a pattern up to a limit', async () => {
  await redis.mset('user:1', 'x', 'user:2', 'x', 'kept', 'x')
  await worker.ask('redisDeleteKey', { key: 'user:1' })
  const { result } = await worker.ask('redisBulkDelete', { keys: ['user:1', 'user:2'] })
  // The key `user:1` was already gone, yet counts as deleted and not as failed.
  expect(result).toEqual({ deleted: ['user:1', 'user:2'], failed: [] })

  for (let n = 0; n < 250; n++) await redis.set(`old:${n}`, 'x')
  const byPattern = async (dryRun: boolean, limit?: number) =>
    (await worker.ask('redisDeleteByPattern', { match: 'old:*', dryRun, limit })).result
  // A dry run finds keys but deletes none. It stops at the limit of 100, says so with `capped`,
  // and names only 20 as a sample.
  const tried = await byPattern(true, 100)
  expect(tried).toMatchObject({ matched: 100, deleted: 0, failed: 0, capped: true, dryRun: true })
  expect(tried.sample).toHaveLength(20)
  expect(await byPattern(false, 100)).toMatchObject({ matched: 100, deleted: 100, capped: true })
  // Of 250 keys 100 are gone, so 150 are left; without a limit given, they all fit.
  expect(await byPattern(false)).toMatchObject({ matched: 150, deleted: 150, capped: false })
  expect(await redis.keys('*')).toEqual(['kept'])

  await redis.mset('old:1', 'x', 'old:2', 'x')
  // The preview ties the deletion to the keys that were found then. `old:3` matches too but came
  // later, so it stays.
  const { preview } = await byPattern(true)
  await redis.set('old:3', 'x')
  const shown = { match: 'old:*', dryRun: false, preview }
  expect((await worker.ask('redisDeleteByPattern', shown)).result.deleted).toBe(2)
  expect((await redis.keys('*')).sort()).toEqual(['kept', 'old:3'])
  // A preview serves for one deletion; the second attempt with it is refused.
  await expect(worker.ask('redisDeleteByPattern', shown)).rejects.toThrow('Preview again')
})

test('weighs the keys by type and prefix', async () => {
  await redis.set('user:1', 'x'.repeat(1_000))
  await redis.set('user:2', 'x')
  await redis.rpush('session', 'x')
  const { result } = await worker.ask('redisAnalyze', {})
  // Samples come with the largest first, so the key of 1,000 characters leads; the order of the
  // other two is left open.
  expect(result).toMatchObject({ scanned: 3, samples: [{ key: 'user:1' }, {}, {}] })
  expect(result.byPrefix.map(({ prefix, count }) => [prefix, count])).toEqual([
    ['user', 2],
    ['session', 1],
  ])
  expect(result.byType.map(({ type }) => type)).toEqual(['string', 'list'])
  // This holds because all three keys are among the samples.
  expect(result.totalBytes).toBe(result.samples.reduce((sum, { bytes }) => sum + bytes!, 0))
})

// The first reply is one more than 2^53 and so stays text, while the 1 from the script is a
// number. Lua's `false` arrives as null, and an error within a list becomes its message. BLPOP
// gives null when its time is up.
test.each<[string[], unknown]>([
  [['incrby', 'n', '9007199254740993'], '9007199254740993'],
  [
    ['EVAL', 'return {1, "x", false, {err = "ERR no"}}', '0'],
    [1, 'x', null, 'ERR no'],
  ],
  [['SELECT', '3'], 'OK'],
  [['GET', 'gone'], null],
  [['BLPOP', 'queue', '0.1'], null],
])('the command line runs %o', async (parts, reply) => {
  expect(await command(...parts)).toEqual(reply)
})

test('what the command line prints of bytes can be typed into the next command', async () => {
  // Splits a line into words as the command line does, so quotes and escapes are part of the test.
  const type = (line: string) => command(...tokenizeRedisCommands(line)![0]!.words)
  await type(String.raw`SET "\xff\xfe:1" "\x80\x01é"`)
  expect(await redis.getBuffer(Buffer.from([0xff, 0xfe, 0x3a, 0x31]))).toEqual(
    Buffer.from([0x80, 0x01, 0xc3, 0xa9]),
  )
  await redis.set('text', '\0\x01 é')
  for (const key of [String.raw`"\xff\xfe:1"`, 'text']) {
    // A dump ends in a checksum, so RESTORE refuses it if printing and typing changed a single
    // byte. The 0 means no expiry, and REPLACE is needed because the second round finds the first
    // copy.
    await type(`RESTORE copy 0 ${String(await type(`DUMP ${key}`))} REPLACE`)
    expect(await type('GET copy')).toBe(await type(`GET ${key}`))
  }
  // The value has control characters, so it is printed quoted, and even the accented letter
  // appears as its two bytes.
  expect(await type('GET text')).toBe(String.raw`"\x00\x01 \xc3\xa9"`)
})

test.each<[string[], string]>([
  [['MONITOR'], 'MONITOR would take over'],
  [['SELECT', 'x'], 'wrong number of arguments'],
  [['SELECT', '99'], 'DB index is out of range'],
  [['NOPE'], "unknown command 'NOPE'"],
])('the command line refuses %o', async (parts, reason) => {
  await expect(command(...parts)).rejects.toThrow(reason)
})

test('a command that waits for ever ends when it is cancelled, and holds up nothing', async () => {
  // Not awaited: with a time limit of 0 it waits without end.
  const waiting = command('BLPOP', 'queue', '0')
  // Waits until the server itself reports the blocked client; otherwise the next commands might
  // overtake it.
  await expect.poll(async () => String(await redis.client('LIST'))).toContain('cmd=blpop')
  await expect(command('BLPOP', 'queue', '1')).rejects.toThrow('another blocking command')
  // Other commands are still answered meanwhile, and after the cancellation the waiting one ends
  // with null, as if its time had run out.
  expect(await command('PING')).toBe('PONG')
  await worker.ask('redisCancel', {})
  expect(await waiting).toBeNull()
})

test('an endless script can be ended, though the server takes no other command', async () => {
  // A server of its own, since the script would hold up everyone on the shared one. After 50
  // milliseconds it begins to answer others with BUSY instead of letting them wait.
  const server = await startOwnRedis('--busy-reply-threshold', '50')
  const asked = await openRedis(server, 1)
  await worker.ask('connect', { config: redisConfig(server, { database: '1' }) })
  // Handling the rejection at once keeps it from being reported as unhandled while the test goes
  // on, and gives the message as text.
  const endless = command('EVAL', 'while true do end', '0').catch(String)
  const isBusy = () => asked.ping().catch(String)
  await expect.poll(isBusy).toContain('BUSY')
  // Redis can end a script this way only while it has written nothing, as is the case here.
  expect(await command('SCRIPT', 'KILL')).toBe('OK')
  expect(await endless).toContain('killed by user')
  await expect(command('SCRIPT', 'KILL')).rejects.toThrow('NOTBUSY')
})

test('a read-only connection changes nothing', async () => {
  await redis.set('kept', 'x')
  await worker.ask('connect', { config: { ...connection, readOnly: true } })
  // One of each way to change data. The script is refused as a whole, as a script may write.
  const changes = [
    command('SET', 'kept', 'y'),
    command('EVAL', 'redis.call("DEL", "kept")', '0'),
    write({ kind: 'setString', key: 'kept', value: 'y' }),
    worker.ask('redisDeleteKey', { key: 'kept' }),
    worker.ask('redisBulkDelete', { keys: ['kept'] }),
    worker.ask('redisSetTtl', { key: 'kept', seconds: 1 }),
    worker.ask('redisDeleteByPattern', { match: '*', dryRun: false }),
  ]
  for (const change of changes) await expect(change).rejects.toThrow('read-only connection')
  expect(await command('GET', 'kept')).toBe('x')
  // Without `dryRun` the request only counts what matches, so it is allowed here.
  expect((await worker.ask('redisDeleteByPattern', { match: '*' })).result.matched).toBe(1)
})

test('messages come from channels and patterns, each as often as it was subscribed', async () => {
  const subscribe = (channel: string, pattern: boolean) =>
    worker.ask('redisSubscribe', { channel, pattern })
  const unsubscribe = () => worker.ask('redisUnsubscribe', { channel: 'news', pattern: false })
  // Two subscriptions to `news` and one to a pattern that covers it. After one of the two is given
  // up, a message must come once for the channel and once for the pattern.
  await Promise.all([subscribe('news', false), subscribe('news', false), subscribe('ne*', true)])
  await unsubscribe()
  // Takes the events out of the list, so each call sees only what is new.
  const received = () =>
    worker.events
      .splice(0)
      .flatMap((event) => (event.kind === 'redisPubsub' ? [event.message] : []))
  const publish = async (channel: string | Buffer, payload: string | Buffer) => {
    await redis.publish(channel, payload)
    await expect.poll(() => worker.events.length).toBeGreaterThan(0)
    // The first event may be followed by others. Without this pause, a message delivered too often
    // would go unnoticed.
    await new Promise((resolve) => setTimeout(resolve, 100))
    return received().map(({ message, pattern, subscription }) => [
      message,
      pattern && subscription,
    ])
  }
  expect(await publish('news', bytes)).toEqual([
    ['\\xff\\x00\\x0a\\\\', false],
    ['\\xff\\x00\\x0a\\\\', 'ne*'],
  ])
  await unsubscribe()
  // The channel is now given up entirely, so the message comes through the pattern alone.
  const [[long]] = (await publish('news', 'x'.repeat(100_000))) as [[string]]
  expect(long).toBe(`${'x'.repeat(65_536)}… (100,000 bytes, truncated)`)

  await redis.call('CLIENT', 'KILL', 'TYPE', 'pubsub')
  const heard: string[] = []
  // Redis does not keep messages for absent listeners, so each attempt publishes again. `heard`
  // collects them all, because `received` empties the list.
  const hear = async () => {
    await redis.publish('next', 'x')
    heard.push(...received().map(({ message }) => message))
    return heard
  }
  await expect.poll(hear).toContain('x') // the listener has come back by itself
  expect(heard[0]).toContain('connection to the server was lost')

  // Sent in one go, 2,000 messages are more than the worker passes on, and it must say that some
  // were dropped.
  const flood = redis.pipeline()
  for (let n = 0; n < 2_000; n++) flood.publish('next', String(n))
  await flood.exec()
  const notices = () =>
    worker.events.filter((event) => JSON.stringify(event).includes('were dropped'))
  await expect.poll(notices).not.toEqual([])
})

test('shows and changes documents of the JSON module digit by digit', async () => {
  const { address } = await startJsonRelay(servers.redis, ['doc'])
  await worker.ask('connect', { config: redisConfig(address, { database }) })
  // A parser would round the id to an even number and turn 1e400, beyond the largest double, into
  // infinity. Likewise the 1.10 below would lose its zero.
  const text = '{"id": 9007199254740993, "far": 1e400}'
  await write({ kind: 'createKey', key: 'doc', keyType: 'json', value: text })
  expect(await getKey('doc')).toMatchObject({ type: 'json', value: text })
  await write({ kind: 'jsonSet', key: 'doc', value: '[1.10]' })
  expect((await getKey('doc')).value).toBe('[1.10]')
})

test('does without the commands that an old server lacks', async () => {
  // The relay alters words that an old server would not know, so that the real one rejects them.
  // Only the worker goes through it.
  const { address } = await startRedisRelay(servers.redis, ([name = '', ...args]) => {
    if (name === 'UNLINK' || name === 'COPY') return [`${name}?`]
    return [name, ...args.map((word) => (word === 'KEEPTTL' ? 'KEEPTTL?' : word))]
  })
  await worker.ask('connect', { config: redisConfig(address, { database }) })
  await redis.set('text', 'x', 'EX', 100)
  // Without COPY the expiry must still be carried over, and a second copy must still be refused
  // when the name is taken.
  await write({ kind: 'copy', key: 'text', newKey: 'copy' })
  await write({ kind: 'setString', key: 'text', value: 'y', keepTtl: true })
  await expect(write({ kind: 'copy', key: 'text', newKey: 'copy' })).rejects.toThrow(
    'already exists',
  )
  // The copy was made before the edit and keeps the old value.
  expect(await redis.mget('text', 'copy')).toEqual(['y', 'x'])
  expect(await Promise.all([redis.ttl('text'), redis.ttl('copy')])).toEqual([
    about(100),
    about(100),
  ])
  await worker.ask('redisBulkDelete', { keys: ['text', 'copy'] })
  expect(await redis.keys('*')).toEqual([])
})
