// Asks the server how often sampled keys are used, a few at a time.

import { errorText } from '../../../../shared/errors/error-text'
import type { RedisAnalyzeSample } from '../../../../shared/redis/records'
import { isBinaryKey } from '../../../../shared/redis/wire-key'
import { numberOrNull } from '../../result/cell-values'
import { unavailableResult, type HealthCheckResult } from '../../result/health-result'
import { hotKeysResult, LFU_OFF, type KeyUse } from './hot-keys'

const MOST_KEYS = 300
const AT_ONCE = 25

export interface KeyUsesProgress {
  readonly result: HealthCheckResult
  readonly done: number
  readonly total: number
}

/** `readCounter` resolves to the reply of OBJECT FREQ. Each step yields the result for all keys read so far. */
export async function* readKeyUses(
  samples: readonly RedisAnalyzeSample[],
  readCounter: (key: string) => Promise<unknown>,
): AsyncGenerator<KeyUsesProgress> {
  const keys = evenlyPicked(samples.map(({ key }) => key).filter((key) => !isBinaryKey(key)))
  const total = keys.length
  const uses: KeyUse[] = []
  let refusal: string | undefined
  if (total === 0) yield { result: hotKeysResult([]), done: 0, total }
  for (let start = 0; start < total; start += AT_ONCE) {
    const batch = keys.slice(start, start + AT_ONCE)
    const outcomes = await Promise.allSettled(batch.map(readCounter))
    for (const [index, outcome] of outcomes.entries()) {
      if (outcome.status === 'fulfilled') {
        const counter = numberOrNull(outcome.value)
        if (counter !== null) uses.push({ key: batch[index]!, counter }) // null: deleted meanwhile
        continue
      }
      refusal = errorText(outcome.reason)
      if (/lfu/i.test(refusal)) return yield { result: LFU_OFF, done: total, total }
    }
    const done = Math.min(total, start + AT_ONCE)
    const isRefused = uses.length === 0 && refusal !== undefined
    const result = isRefused ? unavailableResult(refusal) : hotKeysResult(uses, samples.length)
    yield { result, done, total }
  }
}

/** Picks as many keys as may be asked about, evenly spread over the list. */
function evenlyPicked(keys: readonly string[]): string[] {
  const stride = Math.max(1, Math.floor(keys.length / MOST_KEYS))
  return keys.filter((_key, index) => index % stride === 0).slice(0, MOST_KEYS)
}
