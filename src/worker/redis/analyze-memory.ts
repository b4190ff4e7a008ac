// Which keys fill the memory? A sample of them is weighed, and added up by type and by prefix.

import type { Redis } from 'ioredis'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import type { RedisAnalyzeResult, RedisAnalyzeSample } from '../../shared/redis/records'
import { keyWord, readAll, type Command } from './commands'
import { asNumber } from './replies'
import { readTypeAndTime, scanStep } from './scan-keys'

/**
 * Redis takes this as a hint: a step may bring more keys, fewer or none.
 */
const SCAN_COUNT = 500
/**
 * These two limits shorten only the lists; the totals still cover the whole sample.
 */
const SAMPLES_SENT = 1_000
const PREFIXES_SENT = 50

type AnalyzeRequest = Pick<WorkerRequestOf<'redisAnalyze'>, 'sampleCap' | 'match'>

/** Weighs a sample of the keys. When stopped, it resolves to the result so far. */
export async function analyzeMemory(
  nodes: readonly Redis[],
  { sampleCap, match }: AnalyzeRequest,
  stop: AbortSignal,
): Promise<RedisAnalyzeResult> {
  const samples: RedisAnalyzeSample[] = []
  const seen = new Set<string>() // a scan may name a key more than once
  for (const node of nodes) {
    // A cursor belongs to its node, so each scan starts anew. `0` both starts a scan and marks its
    // end, hence the check after the step.
    let cursor = '0'
    do {
      if (stop.aborted) return { ...summary(samples), cancelled: true }
      const step = await scanStep(node, cursor, { match, count: SCAN_COUNT })
      cursor = step.cursor
      // `add` returns the set, which is truthy, so the filter keeps a new key and remembers it at
      // once, even against a repeat in the same step.
      const fresh = step.keys.filter((key) => !seen.has(key) && seen.add(key))
      const weighed = await weigh(node, fresh)
      samples.push(...weighed.filter(({ type }) => type !== 'none')) // deleted meanwhile
      // Checked after a whole step, so the sample may exceed the cap: with a cap of 1000, 990
      // samples and 480 new ones give 1470, and all are kept.
      if (samples.length >= sampleCap) return summary(samples)
    } while (cursor !== '0')
  }
  return summary(samples)
}

async function weigh(node: Redis, keys: readonly string[]): Promise<RedisAnalyzeSample[]> {
  const questions = keys.flatMap((key): Command[] => [
    ['TYPE', keyWord(key)],
    ['PTTL', keyWord(key)],
    ['MEMORY', 'USAGE', keyWord(key)],
  ])
  const outcomes = await readAll(node, questions)
  return keys.map((key, index) => {
    // Each key asked three questions in a row, so the key at index 2 has outcomes 6 to 8. This
    // needs one outcome for each question, in the same order.
    const [type, time, memory] = outcomes.slice(3 * index, 3 * index + 3)
    return { key, ...readTypeAndTime(type, time), bytes: asNumber(memory?.[1]) }
  })
}

/** Adds up the samples. The heaviest keys come first. */
export function summary(samples: readonly RedisAnalyzeSample[]): RedisAnalyzeResult {
  // A key without a size sorts below one of 0 bytes. `toSorted` leaves the caller's array as it
  // was.
  const byWeight = samples.toSorted((one, other) => (other.bytes ?? -1) - (one.bytes ?? -1))
  // These keys add nothing to `totalBytes`, so their number is reported whenever there are some.
  const unsized = samples.filter(({ bytes }) => bytes === null).length
  return {
    scanned: samples.length,
    totalBytes: samples.reduce((sum, { bytes }) => sum + (bytes ?? 0), 0),
    samples: byWeight.slice(0, SAMPLES_SENT),
    byType: totals(byWeight, ({ type }) => type).map(([type, total]) => ({ type, ...total })),
    byPrefix: totals(byWeight, ({ key }) => key.split(':', 1)[0]!)
      .slice(0, PREFIXES_SENT)
      .map(([prefix, total]) => ({ prefix, ...total })),
    ...(unsized > 0 && { unsized }),
  }
}

/**
 * Groups come out with the most bytes first. By prefix, `user:1` and `user:2` both count for
 * `user`, and a key without a colon forms its own group.
 */
function totals<Group>(
  samples: readonly RedisAnalyzeSample[],
  groupOf: (sample: RedisAnalyzeSample) => Group,
): [Group, { count: number; bytes: number }][] {
  const groups = new Map<Group, { count: number; bytes: number }>()
  for (const sample of samples) {
    const total = groups.get(groupOf(sample)) ?? { count: 0, bytes: 0 }
    total.count++
    total.bytes += sample.bytes ?? 0
    groups.set(groupOf(sample), total)
  }
  return [...groups].sort(([, one], [, other]) => other.bytes - one.bytes)
}
