// What do the tabs of PostgreSQL's health screen get that are no list of checks?

import type { HealthCheckResult, HealthFix } from '../result/health-result'

/** It stays mounted, so that its filters outlive a look at another tab, and reads only while it is shown. */
export interface ActivityPanelProps {
  readonly isShown: boolean
}

export interface StatementsPanelProps {
  readonly outcome: StatementsOutcome | undefined // undefined before the first run has come that far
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
