// Figures and words of a cluster as the OpenSearch screens write them.

import type { OsSearchResult } from '../../shared/opensearch/records'
import type { BadgeTone } from '../ui/badge'

export function fmtCount(count: number): string {
  if (count < 1e3) return String(count)
  if (count < 1e6) return `${(count / 1e3).toFixed(count < 1e4 ? 1 : 0)}k`
  if (count < 1e9) return `${(count / 1e6).toFixed(count < 1e7 ? 1 : 0)}M`
  return `${(count / 1e9).toFixed(1)}B`
}

export function formatMs(ms: number): string {
  return `${Math.round(ms).toLocaleString()} ms`
}

/** The cluster may stop counting at some number. */
export function totalLabel({
  total,
  totalRelation,
}: Pick<OsSearchResult, 'total' | 'totalRelation'>): string {
  return `${totalRelation === 'gte' ? '≥ ' : ''}${total.toLocaleString()}`
}

export function healthTone(health: string): BadgeTone {
  switch (health.toLowerCase()) {
    case 'red':
      return 'danger'
    case 'yellow':
      return 'warn'
    default:
      return 'neutral'
  }
}

export function capitalise(distribution: string): string {
  if (distribution === 'opensearch') return 'OpenSearch'
  return distribution.charAt(0).toUpperCase() + distribution.slice(1)
}
