// Weighs a sample of the keys when the user asks for it, then reads how often some of them are used. Until the new
// sample is there, the last one stays.

import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../../../shared/errors/error-text'
import type { RedisAnalyzeResult } from '../../../../shared/redis/records'
import { ipc } from '../../../base/ipc'
import { withScope } from '../../../store/redis/redis-scope'
import {
  nothingJudged,
  unavailableResult,
  type HealthCheckResult,
} from '../../result/health-result'
import { bigKeysResult } from './big-keys'
import { readKeyUses } from './read-key-uses'

export interface KeySample {
  readonly db: number
  readonly keys: RedisAnalyzeResult
  readonly bigKeys: HealthCheckResult
  readonly hotKeys: HealthCheckResult | undefined // undefined until the first keys were asked about
}

export type SampleStep =
  | { readonly step: 'weighing'; readonly most: number; readonly since: number }
  | { readonly step: 'counting'; readonly done: number; readonly total: number }

export interface SampleRequest {
  readonly most: number
  readonly match: string
  readonly db: number
}

export function useKeySample() {
  const [sample, setSample] = useState<KeySample | null>(null)
  const [running, setRunning] = useState<SampleStep | null>(null)
  const [error, setError] = useState<string | null>(null)
  const isStopped = useRef(false) // what was weighed or counted by then is shown
  const isShown = useRef(false)

  useEffect(() => {
    isShown.current = true
    return () => void (isShown.current = false)
  }, [])

  async function run({ most, match, db }: SampleRequest): Promise<void> {
    isStopped.current = false
    setError(null)
    setRunning({ step: 'weighing', most, since: Date.now() })
    try {
      const keys = await withScope(
        ipc.redis.analyze({ sampleCap: most, db, ...(match && { match }) }),
      )
      const bigKeys = await judgeSizes(keys, db)
      setSample({ db, keys, bigKeys, hotKeys: undefined })
      setRunning({ step: 'counting', done: 0, total: 0 })
      const readCounter = async (key: string) =>
        (await ipc.redis.command(['OBJECT', 'FREQ', key], { db })).reply
      for await (const { result, done, total } of readKeyUses(keys.samples, readCounter)) {
        setSample((current) => current && { ...current, hotKeys: result })
        setRunning({ step: 'counting', done, total })
        if (isStopped.current || !isShown.current) break
      }
    } catch (failure) {
      setError(errorText(failure))
    }
    setRunning(null)
  }

  function stop(): void {
    isStopped.current = true
    ipc.redis.cancel().catch(() => {}) // the run goes on, and the user sees that
  }

  return { sample, running, error, run, stop }
}

async function judgeSizes(
  { samples, scanned, unsized = 0 }: RedisAnalyzeResult,
  db: number,
): Promise<HealthCheckResult> {
  const [first] = samples
  if (!first) return nothingJudged('No keys found', 'The sample is empty.')
  if (unsized < scanned) return bigKeysResult(samples, scanned, unsized)
  // The server reported no size at all. One more request shows the reason.
  const refusal: unknown = await ipc.redis.command(['MEMORY', 'USAGE', first.key], { db }).then(
    () => 'The server weighed none of the sampled keys.',
    (error: unknown) => error,
  )
  return unavailableResult(refusal)
}
