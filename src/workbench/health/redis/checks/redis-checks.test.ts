/*
 * Checks the Redis health checks in two ways. A table feeds made-up replies through the parsers
 * and judges, mostly right at their thresholds. The last test then runs all checks against a real
 * server under a restricted account, with a scripted bridge passing the commands on, to see that
 * refused commands are reported while the other results still arrive.
 */
import { Redis } from 'ioredis'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { scriptBridge } from '../../../../../tests/support/scripted-bridge'
import { servers } from '../../../../../tests/support/servers'
import { clientList, clientsResult } from './clients'
import { latencyEvents, latencyResult } from './latency'
import { infoFields, memoryResult } from './memory'
import { redisChecks, type RedisChecks } from './redis-checks'
import { slowLogResult } from './slow-log'

// Puts back globals that a test stubbed, so that none leaks into the next one.
afterEach(() => vi.unstubAllGlobals())

const MIB = 1024 ** 2
/**
 * The heading makes each case also prove that infoFields skips such lines.
 */
const memory = (fields: string) => memoryResult(infoFields(`# Memory\r\n${fields}`))
/**
 * Builds one event for each figure, which becomes its worst spike in milliseconds, with the
 * monitor on.
 */
const latency = (...worst: number[]) =>
  latencyResult(latencyEvents(worst.map((ms) => ['fork', 0, 1, ms])), true)
const slow = (argv: string[], durationUs: number) => slowLogResult([{ argv, durationUs }])
/**
 * The line has an empty name and an address full of colons, which the parser must survive.
 * Repeating it changes only the number of clients, as all share id 1.
 */
const clients = (fields: string, count = 1, slots = 0) =>
  clientsResult(clientList(`id=1 addr=[::1]:5 name= ${fields}\n`.repeat(count)), slots)

// Many rows come in pairs around a limit: 99,999 and 100,000 microseconds, 3,600 and 3,601 seconds
// idle, 33,554,431 and 33,554,432 bytes of output.
test.each([
  [memory(`used_memory:${90 * MIB}\r\nmaxmemory:0`), 'ok', '90.0 MiB (no limit)'],
  [memory('used_memory:90\r\nmaxmemory:100\r\nevicted_keys:1200'), 'warn', '1,200 keys evicted'],
  [memory('used_memory:98\r\nmaxmemory:100'), 'crit', 'Memory is 98%'],
  [memory(`used_memory:${100 * MIB}\r\nmem_fragmentation_ratio:1.6`), 'ok', '100 MiB'],
  [memory(`used_memory:${200 * MIB}\r\nmem_fragmentation_ratio:1.6`), 'warn', 'ratio is 1.60'],
  [memory(`used_memory:${200 * MIB}\r\nmem_fragmentation_ratio:0.9`), 'crit', 'below 1'],
  [latency(99), 'ok', '1 event(s), worst 99 ms'],
  [latency(99, 100), 'warn', '2 event(s), worst 100 ms'],
  [latency(1000), 'crit', 'worst 1.0 s'],
  [latencyResult([], false), 'ok', 'CONFIG SET latency-monitor-threshold 100'],
  [slow(['get', 'k'], 99_999), 'ok', '1 slow command(s)'],
  [slow(['config', 'get', 'x'], 100_000), 'warn', 'CONFIG GET appears 1x'],
  [slow(['keys', '*'], 1_000_000), 'crit', 'KEYS appears 1x'],
  [clients('flags=b idle=3600 omem=33554431'), 'ok', '1 client(s)'],
  [clients('flags=b idle=3601'), 'warn', 'blocked for 1.0 h'],
  [clients('flags=P omem=33554432'), 'crit', 'Client 1 ([::1]:5) has 32.0 MiB'],
  [clients('flags=N', 80, 100), 'warn', '80 of 100 client slots'],
  [clients('flags=N', 95, 100), 'crit', '95 of 100 client slots'],
])('%#: %s', (result, status, words) => {
  expect(result.status).toBe(status)
  // Searching the whole result as JSON lets the words stand in the summary, a title, the evidence
  // or the note of an action.
  expect(JSON.stringify(result)).toContain(words)
})

test('what the server refuses is named, and the rest is shown', async () => {
  // Logs in as the reader, whose missing rights produce the refusals that this test is about.
  const { host, port, reader } = servers.redis
  const redis = new Redis({ host, port, username: reader.user, password: reader.password })
  onTestFinished(() => redis.disconnect())
  // The first part is the command, the rest its arguments. A refusal by the server rejects here,
  // just as it would reach the checks.
  const ask = async ([name = '', ...args]: string[]) => ({ reply: await redis.call(name, args) })
  const { answers } = scriptBridge({
    'redis.command': ask,
    'redis.slowlog': () => ask(['SLOWLOG', 'GET']),
  })
  // The results arrive in portions, which are merged into one object so that the test can look at
  // the final state.
  const run = async () => {
    const results: Partial<RedisChecks> = {}
    for await (const arrived of redisChecks(0)) Object.assign(results, arrived)
    return results
  }
  const refused = { status: 'unknown', summary: 'needs permission' }
  const results = await run()
  // The number of clients needs no refused command, so that result is there and merely carries a
  // note about CONFIG GET.
  expect(results).toMatchObject({
    memory: { status: 'ok' },
    latency: refused,
    doctor: null,
    slowLog: refused,
    clients: { note: expect.stringContaining("'config|get'") as string },
  })
  expect(results.slowLog?.findings[0]?.evidence).toContain("'slowlog|get'")

  // Without CONFIG, no recorded spikes may only mean that none are recorded.
  answers['redis.command'] = (parts: string[]) =>
    parts[0] === 'LATENCY' ? { reply: [] } : ask(parts)
  // LATENCY now answers with an empty list while CONFIG is still refused, so the result must stay
  // unknown instead of claiming that there were no spikes.
  expect((await run()).latency).toMatchObject(refused)
})
