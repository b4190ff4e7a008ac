// The tiles of PostgreSQL's health screen: which checks each sums up, and what it then says.

import { groupBy } from '../../base/group-by'
import { worstStatus, type HealthCheckResult } from '../result/health-result'
import type { TileState } from '../result/health-tile'
import type { PgCheck, PgTab, PgTile } from './pg-check'
import type { StatementsOutcome } from './pg-panels'

export interface CheckTile {
  readonly label: PgTile
  readonly tab: PgTab
  readonly checks: readonly string[]
}

/** Returns the tiles in the order of their checks. */
export function checkTiles(checks: readonly PgCheck[]): CheckTile[] {
  const byTile = groupBy(checks, ({ tile }) => tile)
  return [...byTile].flatMap(([label, summedUp]) =>
    label ? { label, tab: summedUp[0]!.tab, checks: summedUp.map(({ id }) => id) } : [],
  )
}

/** What the tile shows; undefined until all its checks have reported. */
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
