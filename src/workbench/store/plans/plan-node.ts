// Reads the steps of a plan. Every engine's plan arrives in the shape that PostgreSQL uses, and any field
// of a step may be missing.

export interface PlanNode {
  readonly 'Node Type'?: unknown
  readonly 'Relation Name'?: string
  readonly 'Index Name'?: string
  readonly 'Plan Rows'?: number // for one loop, like the actual ones
  readonly 'Actual Rows'?: number
  readonly 'Actual Loops'?: number
  readonly 'Actual Total Time'?: number // milliseconds
  readonly 'Shared Hit Blocks'?: number
  readonly 'Shared Read Blocks'?: number
  readonly 'Total Cost'?: number
  readonly Plans?: readonly PlanNode[]
}

export interface StepRows {
  readonly planned: number
  readonly actual?: number
  /** Actual rows for each planned one; absent where either is 0. */
  readonly misestimate?: number
}

/** The rows of a step in all its loops together: one row in each of 600 loops makes 600. */
export function stepRows(node: PlanNode): StepRows {
  const { 'Plan Rows': planRows = 0, 'Actual Rows': actualRows, 'Actual Loops': loops = 1 } = node
  const planned = planRows * Math.max(1, loops)
  if (typeof actualRows !== 'number') return { planned }
  const actual = Math.round(actualRows * loops)
  return planned > 0 && actual > 0
    ? { planned, actual, misestimate: actual / planned }
    : { planned, actual }
}

export function isBadEstimate(factor: number): boolean {
  return factor >= 10 || factor <= 0.1
}

/** Undefined for a step that was not timed. */
export function stepTimeMs({
  'Actual Total Time': time,
  'Actual Loops': loops,
}: PlanNode): number | undefined {
  return typeof time === 'number' && typeof loops === 'number' ? time * loops : undefined
}

/** The time of the slowest step, which is what the others are measured by. */
export function longestStepMs(node: PlanNode): number {
  return Math.max(stepTimeMs(node) ?? 0, ...(node.Plans ?? []).map(longestStepMs))
}

export function planTimeText(ms: number | undefined): string {
  if (ms === undefined) return '—'
  if (ms < 1) return `${ms.toFixed(2)} ms`
  return ms < 1_000 ? `${ms.toFixed(1)} ms` : `${(ms / 1_000).toFixed(2)} s`
}
