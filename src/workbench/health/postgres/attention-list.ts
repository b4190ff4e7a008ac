// What needs a look first? The worst findings of all checks.

import { byStatus, type CheckResults, type HealthFinding } from '../result/health-result'

const MOST = 8

/** Findings of the same status stay in the order of `checks`. */
export function attentionList(
  checks: readonly { id: string }[],
  results: CheckResults,
): HealthFinding[] {
  return checks
    .flatMap(({ id }) => results[id] ?? [])
    .filter(({ status }) => status !== 'unknown')
    .flatMap(({ findings }) => findings)
    .filter(({ status }) => status === 'warn' || status === 'crit')
    .sort(byStatus)
    .slice(0, MOST)
}
