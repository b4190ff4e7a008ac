// The one form in which plans are shown, whatever the engine: that of PostgreSQL's EXPLAIN (FORMAT JSON).
// The converters beside this file bring the plans of other engines into it.

export type Plan = [{ Plan: PlanNode }]

export interface PlanNode {
  'Node Type': string
  'Relation Name'?: string
  'Index Name'?: string
  'Plan Rows'?: number
  'Total Cost'?: number
  Filter?: string
  Plans?: PlanNode[]
}

export function addChild(parent: PlanNode, child: PlanNode): void {
  ;(parent.Plans ??= []).push(child)
}
