// What stands in the tabs of PostgreSQL's health screen that are no list of checks.

import type { ComponentType } from 'react'
import type { HealthCheckResult, HealthFix } from '../result/health-result'
import type { ReadForCheck } from './pg-check'

export interface PgPanels {
  /** Stays mounted, so that its filters outlive a look at another tab. It reads only while it is shown. */
  readonly Activity?: ComponentType<ActivityPanelProps>
  /** The statements that cost the most time. They are read once in every run, after all checks. */
  readonly statements?: {
    readonly read: (read: ReadForCheck) => Promise<StatementsOutcome>
    readonly Panel: ComponentType<StatementsPanelProps>
  }
}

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

export const pgPanels: PgPanels = {}
