// What do the tabs of PostgreSQL's health screen show that are more than a list of checks?

import type { HealthCheckResult, HealthFix } from '../result/health-result'

/** The panel stays mounted, which keeps its filters while another tab is open, but reads only while shown. */
export interface ActivityPanelProps {
  readonly isShown: boolean
}

export interface StatementsPanelProps {
  readonly outcome: StatementsOutcome | undefined // undefined until the first run has read them
  readonly isLoading: boolean
  readonly onFix: (fix: HealthFix) => void
}

export interface TrackedStatement {
  readonly queryId: string
  readonly query: string
  readonly calls: number
  readonly totalMs: number
  readonly meanMs: number
  readonly rows: number
  readonly hitPercent: number | null // null when it touched no shared blocks
}

export interface StatementsOutcome {
  readonly state: 'ok' | 'not-installed' | 'unavailable'
  readonly rows: readonly TrackedStatement[]
  readonly result: HealthCheckResult
}
