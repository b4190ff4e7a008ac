// Did something hold the server up? From the spikes that its latency monitor has recorded.

import { numberOf, textOf } from '../../result/cell-values'
import { timeText } from '../../result/figures'
import { worstStatus, type HealthCheckResult } from '../../result/health-result'

/**
 * One kind of event with its latest and its worst spike, both in milliseconds, unlike lastSeen.
 */
export interface LatencyEvent {
  readonly event: string
  readonly lastSeen: number // seconds since the epoch
  readonly latestMs: number
  readonly maxMs: number
}

/** Reads the reply to LATENCY LATEST. The worst event comes first. */
export function latencyEvents(reply: unknown): LatencyEvent[] {
  // Anything but an array counts as no events.
  const entries: unknown[] = Array.isArray(reply) ? reply : []
  // Entries that are not arrays are skipped, and elements after the fourth are ignored. The sort
  // works on the new array that map made, so the reply keeps its order.
  return entries
    .filter((entry) => Array.isArray(entry))
    .map(([event, lastSeen, latestMs, maxMs]: unknown[]) => ({
      event: textOf(event),
      lastSeen: numberOf(lastSeen),
      latestMs: numberOf(latestMs),
      maxMs: numberOf(maxMs),
    }))
    .sort((one, other) => other.maxMs - one.maxMs)
}

/**
 * Expects the events as latencyEvents sorts them: the summary takes the first as the worst and
 * does not compare again.
 */
export function latencyResult(
  events: readonly LatencyEvent[],
  isMonitorOn: boolean,
): HealthCheckResult {
  const [worst] = events
  // An empty list has two meanings, and only the caller knows which: nothing was slow, or nothing
  // was being recorded.
  if (!worst) return isMonitorOn ? CALM : MONITOR_OFF
  // Every event becomes a finding, even a harmless one: a worst spike of 99 ms is ok, 100 ms a
  // warning and 1,000 ms critical. The const assertion keeps the statuses as literal types, which
  // would otherwise widen to string.
  const findings = events.map(
    ({ event, lastSeen, latestMs, maxMs }) =>
      ({
        id: `latency:${event}`,
        status: maxMs >= 1_000 ? 'crit' : maxMs >= 100 ? 'warn' : 'ok',
        title: `${event}: worst ${timeText(maxMs)}, latest ${timeText(latestMs)}`,
        evidence: `Last spike ${new Date(lastSeen * 1_000).toISOString()}. See the LATENCY DOCTOR report for causes.`,
      }) as const,
  )
  return {
    status: worstStatus(findings),
    summary: `${events.length} event(s), worst ${timeText(worst.maxMs)}`,
    findings,
  }
}

const CALM: HealthCheckResult = {
  status: 'ok',
  summary: 'No latency spikes recorded',
  findings: [],
}

/**
 * The result is ok while its one finding is unknown, so the status is written out here and not
 * derived from the findings.
 */
const MONITOR_OFF: HealthCheckResult = {
  status: 'ok',
  summary: 'Latency monitor is off',
  findings: [
    {
      id: 'latency-off',
      status: 'unknown',
      title: 'Latency monitor is off',
      evidence:
        'latency-monitor-threshold is 0, so no spikes are recorded. Set it to e.g. 100 (ms) to enable LATENCY LATEST / DOCTOR.',
      action: { label: 'How to enable', note: 'CONFIG SET latency-monitor-threshold 100' },
    },
  ],
}
