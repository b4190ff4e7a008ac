// What does a health check report? The same record for every engine, so that one set of pieces shows them all.

import { classifyHealthError, type HealthErrorKind } from './classify-health-error'

/** `unknown` means that the check could not run, which is neither good nor bad. */
export type HealthStatus = 'ok' | 'warn' | 'crit' | 'unknown'

export const STATUS_LABEL: Readonly<Record<HealthStatus, string>> = {
  ok: 'Healthy',
  warn: 'Warning',
  crit: 'Critical',
  unknown: 'Unavailable',
}

export interface HealthCheckResult {
  readonly status: HealthStatus
  readonly summary: string // one line, for the section and its tile
  readonly findings: readonly HealthFinding[]
  readonly note?: string // how the figures came about
  readonly table?: HealthTable
}

/** By check. */
export type CheckResults = Readonly<Record<string, HealthCheckResult>>

export interface HealthFinding {
  readonly id: string // distinct within its result: "unused:public.orders_note_idx"
  readonly status: HealthStatus
  readonly title: string
  readonly evidence: string
  readonly statement?: string // of another session, which an audience does not read
  readonly needs?: string // the index that takes over from the one that the action drops
  readonly action?: FindingAction
}

/** Statements that mend it, advice, or both. */
export interface FindingAction {
  readonly label: string
  readonly sql?: string
  readonly reason?: string // a query, asked right before, which returns true while the finding does
  readonly note?: string
  readonly destructive?: boolean // drops something, or ends what someone else is doing
}

/** What the fix dialog opens with. */
export interface HealthFix {
  readonly title: string
  readonly action: FindingAction & { readonly sql: string }
}

export interface HealthTable {
  readonly columns: readonly HealthTableColumn[]
  readonly rows: readonly Readonly<Record<string, string>>[] // texts by column key
}

export interface HealthTableColumn {
  readonly key: string
  readonly label: string
  readonly align?: 'right'
  readonly width?: number
}

// A check that could not run ranks above a healthy one: what nobody looked at must not pass as healthy.
const RANK: Readonly<Record<HealthStatus, number>> = { ok: 0, unknown: 1, warn: 2, crit: 3 }

/** Sorts the worst first. */
export function byStatus(a: { status: HealthStatus }, b: { status: HealthStatus }): number {
  return RANK[b.status] - RANK[a.status]
}

/** The worst of a list; `ok` for an empty one. */
export function worstStatus(list: readonly { status: HealthStatus }[]): HealthStatus {
  return list.reduce<HealthStatus>(
    (worst, { status }) => (RANK[status] > RANK[worst] ? status : worst),
    'ok',
  )
}

/** The result of a check that failed with this error. Engines may have a better badge for its kind. */
export function unavailableResult(
  error: unknown,
  badges: Partial<Record<HealthErrorKind, string>> = {},
): HealthCheckResult {
  const { kind, badge: usual, message } = classifyHealthError(error)
  const badge = badges[kind] ?? usual
  const title = badge.charAt(0).toUpperCase() + badge.slice(1)
  const finding = { id: 'unavailable', status: 'unknown', title, evidence: message } as const
  return { status: 'unknown', summary: badge, findings: [finding] }
}

/** The result of a check that got an answer with nothing in it to judge. */
export function nothingJudged(summary: string, evidence: string): HealthCheckResult {
  const finding = { id: 'nothing', status: 'unknown', title: summary, evidence } as const
  return { status: 'unknown', summary, findings: [finding] }
}
