// Turns the rows of SQLite's EXPLAIN QUERY PLAN into the plan that we show.

import { addChild, type Plan, type PlanNode } from './plan'

export interface SqlitePlanRow {
  readonly id: number
  readonly parent: number // 0 at the top
  readonly detail: string // such as: SEARCH orders USING INDEX by_user (user_id=?)
}

export function sqlitePlanToJson(rows: readonly SqlitePlanRow[]): Plan {
  const root: PlanNode = { 'Node Type': 'Query plan', Plans: [] }
  const nodes = new Map<number, PlanNode>()
  for (const { id, parent, detail } of rows) {
    const table = /^(?:SCAN|SEARCH)\s+(?:TABLE\s+)?(?:"([^"]+)"|(\S+))/i.exec(detail)
    const relation = table?.[1] ?? table?.[2]
    const index = /USING (?:COVERING )?INDEX\s+(\S+)/i.exec(detail)?.[1]
    const node: PlanNode = {
      'Node Type': detail,
      ...(relation && { 'Relation Name': relation }),
      ...(index && { 'Index Name': index }),
    }
    addChild((parent !== 0 && nodes.get(parent)) || root, node)
    nodes.set(id, node)
  }
  return [{ Plan: root }]
}
