// Weighs a sample of the keys for an analyzer tab. The outcome belongs to the tab, which may be out of sight by
// then, or closed.

import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { DEFAULT_ANALYZE } from '../../store/redis/redis-tab-state'
import { useRedisTabs } from '../../store/redis/use-redis-tabs'
import { parseSampleCap } from './sample-cap'

export async function runAnalysis(tabId: string, db: number): Promise<void> {
  const { analyze, updateAnalyze } = useRedisTabs.getState()
  const { match, sampleCap, running } = analyze.get(tabId) ?? DEFAULT_ANALYZE
  const cap = parseSampleCap(sampleCap)
  if (cap === null || running) return
  updateAnalyze(tabId, { running: true, error: null })
  const start = performance.now()
  const outcome = await ipc.redis
    .analyze({ sampleCap: cap, db, ...(match.trim() !== '' && { match: match.trim() }) })
    .then(
      (result) => ({ result, db, tookMs: Math.round(performance.now() - start) }),
      (error: unknown) => ({ result: null, tookMs: null, error: errorText(error) }),
    )
  if (useRedisTabs.getState().analyze.get(tabId)?.running) {
    updateAnalyze(tabId, { ...outcome, running: false })
  }
}

/** What was weighed until then arrives as the result. */
export function stopAnalysis(): void {
  ipc.redis.cancel().catch(() => {}) // it goes on, as can be seen
}
