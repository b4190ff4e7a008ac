// Which of the most expensive statements are worth a look?

import { counted } from '../../../shared/plural'
import type { TrackedStatement } from '../postgres/pg-panels'
import { percentText, timeText } from '../result/figures'
import { worstStatus, type HealthCheckResult, type HealthFinding } from '../result/health-result'
import { redactedLine } from './redacted-line'

const JUDGED = 10
const ENOUGH_CALLS = 5
const ENOUGH_MS = 1_000

/** `statements` with the most total time first. */
export function judgeStatements(statements: readonly TrackedStatement[]): HealthCheckResult {
  const [first] = statements
  if (!first) return { status: 'ok', summary: 'No statements tracked', findings: [] }
  const trackedMs = statements.reduce((sum, { totalMs }) => sum + totalMs, 0)
  const findings = statements
    .slice(0, JUDGED)
    .flatMap((statement) =>
      findingsOf(statement, statements.length > 1 ? (statement.totalMs / trackedMs) * 100 : 0),
    )
  const summary = `${statements.length} tracked, top ${timeText(first.totalMs)}`
  return { status: worstStatus(findings), summary, findings }
}

function findingsOf(statement: TrackedStatement, share: number): HealthFinding[] {
  const { queryId, query, calls, totalMs, meanMs, hitPercent } = statement
  const text = redactedLine(query).slice(0, 120)
  const called = counted(calls, 'call')
  const isFrequent = calls >= ENOUGH_CALLS
  const found: HealthFinding[] = []
  if (share >= 40 && totalMs > ENOUGH_MS) {
    found.push({
      id: `share:${queryId}`,
      status: 'warn',
      title: `One statement takes ${percentText(share, 0)} of tracked time`,
      evidence: `${text} (${called}, ${timeText(totalMs)} total, ${timeText(meanMs)} mean)`,
    })
  }
  if (meanMs >= 1_000 && isFrequent) {
    found.push({
      id: `slow:${queryId}`,
      status: meanMs >= 10_000 ? 'crit' : 'warn',
      title: `Slow on average: ${timeText(meanMs)} per call`,
      evidence: `${text} (${called})`,
    })
  }
  if (hitPercent !== null && hitPercent < 90 && isFrequent && totalMs > ENOUGH_MS) {
    found.push({
      id: `cache:${queryId}`,
      status: 'warn',
      title: `Low cache hit (${percentText(hitPercent, 0)}) for a frequent query`,
      evidence: `${text} (${called})`,
    })
  }
  return found
}
