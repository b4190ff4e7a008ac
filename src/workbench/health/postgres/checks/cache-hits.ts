// Does the server find its blocks in memory?

import { numberOf } from '../../result/cell-values'
import { countText, percentText } from '../../result/figures'
import type { HealthStatus } from '../../result/health-result'
import type { PgCheck } from '../pg-check'

/**
 * Hits and reads together. Below this, a few cold reads after a reset of the statistics would
 * swing the ratio.
 */
const ENOUGH_BLOCKS = 1_000

export const cacheHits: PgCheck = {
  id: 'ov-cache',
  title: 'Cache hit ratio',
  tab: 'overview',
  tile: 'Cache hit',
  sql: `SELECT datname, blks_hit, blks_read FROM pg_stat_database WHERE datname = current_database()`,
  interpret([row]) {
    const hits = numberOf(row?.blks_hit)
    const reads = numberOf(row?.blks_read)
    // Also keeps the division below from running into 0 / 0 on an untouched database.
    if (hits + reads < ENOUGH_BLOCKS) {
      return { status: 'ok', summary: 'Too little traffic to judge', findings: [] }
    }
    const ratio = (hits / (hits + reads)) * 100
    // Both limits belong to the better side: 9,900 hits and 100 reads make exactly 99% and are ok,
    // 9,850 and 150 make 98.5% and warn, 8,900 and 1,100 make 89% and are critical.
    const status: HealthStatus = ratio < 90 ? 'crit' : ratio < 99 ? 'warn' : 'ok'
    const summary = `${percentText(ratio)} hit`
    if (status === 'ok') return { status, summary, findings: [] }
    const finding = {
      id: 'cache-hit',
      status,
      title: `Buffer cache hit ratio is ${percentText(ratio)}`,
      evidence: `${countText(hits)} hits vs ${countText(reads)} disk reads since stats reset. OLTP workloads should stay above 99%.`,
      action: {
        label: 'Review shared_buffers',
        note: 'Check shared_buffers (commonly 25% of RAM) and whether large scans evict hot pages. Hot tables and indexes are listed under Top queries and Indexes.',
      },
    }
    return { status, summary, findings: [finding] }
  },
}
