// The tiles of PostgreSQL's health screen: which checks each sums up, and what it then says.

import { worstStatus, type HealthCheckResult } from '../result/health-result'
import type { TileState } from '../result/health-tile'
import type { StatementsOutcome } from './pg-panels'

export type PgTab = 'overview' | 'activity' | 'queries' | 'indexes' | 'maintenance'

interface CheckTile {
  readonly label: string
  readonly checks: readonly string[]
  readonly tab: PgTab
}

export const CHECK_TILES: readonly CheckTile[] = [
  { label: 'Cache hit', checks: ['ov-cache'], tab: 'overview' },
  { label: 'Connections', checks: ['ov-connections'], tab: 'overview' },
  { label: 'Long sessions', checks: ['ov-sessions'], tab: 'overview' },
  { label: 'Replication', checks: ['ov-slots', 'ov-replication'], tab: 'overview' },
  {
    label: 'Unused / duplicate indexes',
    checks: ['idx-unused', 'idx-duplicate', 'idx-invalid'],
    tab: 'indexes',
  },
  { label: 'Missing indexes', checks: ['idx-seqscan', 'idx-fk'], tab: 'indexes' },
  { label: 'Dead tuples and vacuum', checks: ['maint-vacuum'], tab: 'maintenance' },
  { label: 'Wraparound', checks: ['maint-wraparound'], tab: 'maintenance' },
  { label: 'Autovacuum', checks: ['maint-autovacuum'], tab: 'maintenance' },
  {
    label: 'Bloat (estimate)',
    checks: ['maint-table-bloat', 'maint-index-bloat'],
    tab: 'maintenance',
  },
]

/** Undefined while one of its checks has not reported. */
export function tileState(
  checks: readonly string[],
  resultOf: Readonly<Record<string, HealthCheckResult | undefined>>,
): TileState | undefined {
  const results = checks.map((id) => resultOf[id]).filter((result) => result !== undefined)
  const [first] = results
  if (!first || results.length < checks.length) return undefined
  const status = worstStatus(results)
  const lead = results.find((result) => result.status === status) ?? first
  const issues = results.flatMap(({ findings }) => findings).filter(isIssue)
  const isSummedUp = status !== 'unknown' && results.length > 1 && issues.length > 0
  return { status, summary: isSummedUp ? `${issues.length} to review` : lead.summary }
}

function isIssue({ status }: { status: string }): boolean {
  return status !== 'ok'
}

export function statementsTile(outcome: StatementsOutcome | undefined): TileState | undefined {
  if (!outcome) return undefined
  const { state, result } = outcome
  if (state === 'ok') return result
  return { status: 'unknown', summary: state === 'not-installed' ? 'Not enabled' : result.summary }
}
