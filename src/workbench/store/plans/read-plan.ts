// Turns an engine's answer to EXPLAIN into a plan that can be shown.

import { isRecord } from '../../../shared/is-record'
import type { QueryResult } from '../../../shared/results/query-result'
import type { PlanNode } from './plan-node'

export type ShownPlan =
  | {
      readonly kind: 'steps'
      readonly root: PlanNode
      readonly payload: unknown // all that the engine said
      readonly analyzed: boolean
      readonly planningMs?: number
      readonly executionMs?: number
    }
  | { readonly kind: 'text'; readonly text: string } // DuckDB draws its plan itself

/** `hide` takes out what nobody is to read, such as the secrets that the server repeats in its conditions. */
export function readPlan(
  { rows }: QueryResult,
  analyzed: boolean,
  hide: (text: string) => string = String,
): ShownPlan {
  const cells = rows[0] ?? []
  const payload = hiddenIn(typeof cells[0] === 'string' ? parsed(cells[0]) : cells[0], hide)
  if (payload === undefined && cells.length > 0) {
    return { kind: 'text', text: hide(rows.map((row) => String(row.at(-1))).join('\n')) }
  }
  const top: unknown = Array.isArray(payload) ? payload[0] : payload
  if (!isRecord(top)) throw new Error('unexpected EXPLAIN payload')
  const { Plan: root = top, 'Planning Time': planningMs, 'Execution Time': executionMs } = top
  return {
    kind: 'steps',
    root: root as PlanNode,
    payload,
    analyzed,
    ...(typeof planningMs === 'number' && { planningMs }),
    ...(typeof executionMs === 'number' && { executionMs }),
  }
}

function hiddenIn(value: unknown, hide: (text: string) => string): unknown {
  if (typeof value === 'string') return hide(value)
  if (Array.isArray(value)) return value.map((item) => hiddenIn(item, hide))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, hiddenIn(item, hide)]))
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
