// Two findings may each be right, and together take the last index of a column: one calls it unused, the other drops
// its twin because this one is there.

import type { CheckResults, HealthFinding } from '../result/health-result'
import { unusedId, unusedIndexes } from './checks/unused-indexes'

const NEEDED = {
  label: 'Keep it for now',
  note: 'Another finding drops an index because this one can serve its lookups.',
}

/** Takes back the offer to drop an unused index that another finding relies on. */
export function withoutConflicts(results: CheckResults): CheckResults {
  const unused = results[unusedIndexes.id]
  if (!unused) return results
  const needed = new Set(
    Object.values(results).flatMap(({ findings }) =>
      findings.flatMap(({ needs }) => (needs === undefined ? [] : unusedId(needs))),
    ),
  )
  const kept = (finding: HealthFinding) =>
    needed.has(finding.id) ? { ...finding, action: NEEDED } : finding
  return { ...results, [unusedIndexes.id]: { ...unused, findings: unused.findings.map(kept) } }
}
