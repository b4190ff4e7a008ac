// Weighs a sample of the keys for an analyzer tab. The outcome belongs to the tab, which may be out of sight by
// then, or closed.

import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { DEFAULT_ANALYZE } from '../../store/redis/redis-tab-state'
import { withScope } from '../../store/redis/redis-scope'
import { typedText } from '../../store/redis/typed-text'
import { useRedisTabs } from '../../store/redis/use-redis-tabs'
import { parseSampleCap } from './sample-cap'

export async function runAnalysis(tabId: string, db: number): Promise<void> {
  const { analyze, updateAnalyze } = useRedisTabs.getState()
  const { sampleCap, running } = analyze.get(tabId) ?? DEFAULT_ANALYZE
  const cap = parseSampleCap(sampleCap)
  const match = typedText(tabId).trim()
  if (cap === null || running) return
  updateAnalyze(tabId, { running: true, error: null })
  const start = performance.now()
  const outcome = await withScope(
    ipc.redis.analyze({ sampleCap: cap, db, ...(match !== '' && { match }) }),
  ).then(
    (result) => ({ result, db, tookMs: Math.round(performance.now() - start) }),
    (error: unknown) => ({ result: null, tookMs: null, error: errorText(error) }),
  )
  if (useRedisTabs.getState().analyze.get(tabId)?.running) {
    updateAnalyze(tabId, { ...outcome, running: false })
  }
}

/** Stops the analysis. What was weighed until then arrives as its result. */
export function stopAnalysis(): void {
  ipc.redis.cancel().catch(() => {}) // if that fails, the view still shows it running
}
