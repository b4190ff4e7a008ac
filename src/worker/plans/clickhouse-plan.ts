// Turns ClickHouse's EXPLAIN, a text that is indented by two blanks a level, into the plan that we show.

import { addChild, type Plan, type PlanNode } from './plan'

export function clickhousePlanToJson(lines: readonly string[]): Plan {
  const root: PlanNode = { 'Node Type': 'Query plan', Plans: [] }
  const path = [{ node: root, depth: -1 }] // from the root down to the last line
  for (const line of lines) {
    const text = line.trim()
    if (text === '') continue
    const depth = Math.floor((line.length - line.trimStart().length) / 2)
    const relation = /^ReadFrom\w+\s*\(([^)]+)\)/.exec(text)?.[1]?.trim()
    const node: PlanNode = { 'Node Type': text, ...(relation && { 'Relation Name': relation }) }
    while (path.length > 1 && path.at(-1)!.depth >= depth) path.pop()
    addChild(path.at(-1)!.node, node)
    path.push({ node, depth })
  }
  return [{ Plan: root }]
}
