// Turns the controls above the audit log into the filter that the application understands.

import type { AuditListOpts } from '../../../shared/audit/audit-log'

export interface EditedAuditFilter {
  readonly connectionId: string // empty: all
  readonly fromDate: string // "2026-05-04", as a date field gives it; empty: no bound
  readonly toDate: string
  readonly outcome: 'all' | 'ok' | 'error'
  readonly text: string
}

export const EMPTY_AUDIT_FILTER: EditedAuditFilter = {
  connectionId: '',
  fromDate: '',
  toDate: '',
  outcome: 'all',
  text: '',
}

export type AuditFilter = Partial<Omit<AuditListOpts, 'limit' | 'offset'>>

export function auditFilterOf({
  connectionId,
  fromDate,
  toDate,
  outcome,
  text,
}: EditedAuditFilter): AuditFilter {
  const from = localDayStart(fromDate)
  const afterLastDay = localDayStart(toDate, 1)
  return {
    ...(connectionId && { connectionId }),
    // A year that is still being typed reads 0002 at first, and no row is as old as that.
    ...(from !== undefined && { from: Math.max(0, from) }),
    ...(afterLastDay !== undefined && { to: Math.max(0, afterLastDay - 1) }),
    ...(outcome !== 'all' && { outcome }),
    ...(text.trim() && { text: text.trim() }),
  }
}

/** Local midnight of a day, or of one some days later. */
export function localDayStart(day: string, daysLater = 0): number | undefined {
  const [, year, month, date] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(day) ?? []
  if (year === undefined) return undefined
  const start = new Date(Number(year), Number(month) - 1, Number(date) + daysLater).getTime()
  return Number.isFinite(start) ? start : undefined
}
