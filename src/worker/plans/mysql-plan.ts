// Turns the EXPLAIN FORMAT=JSON document of MySQL or MariaDB into the plan that we show.

import { isRecord } from '../../shared/is-record'
import type { Plan, PlanNode } from './plan'

/**
 * Takes the document as text or already parsed, and throws when it holds no `query_block`. A cost
 * that can't be read is left out, not shown as 0.
 */
export function mysqlPlanToJson(document: unknown): Plan {
  const parsed: unknown = typeof document === 'string' ? JSON.parse(document) : document
  const block = isRecord(parsed) ? parsed.query_block : undefined
  if (!isRecord(block)) throw new Error('unexpected EXPLAIN payload')
  const cost = isRecord(block.cost_info) ? toNumber(block.cost_info.query_cost) : undefined
  return [
    {
      Plan: {
        'Node Type': 'Query block',
        ...(cost !== undefined && { 'Total Cost': cost }),
        ...childrenOf(block),
      },
    },
  ]
}

type PlanObject = Record<string, unknown>

// The members that hold further steps, in the order in which they are shown.
const OPERATION_KEYS = [
  'ordering_operation',
  'grouping_operation',
  'duplicates_removal',
  'buffer_result',
  'windowing',
  'nested_loop',
  'union_result',
  'materialized_from_subquery',
  'attached_subqueries',
  'optimized_away_subqueries',
  'query_specifications',
  'query_block',
  'table',
  // Only MariaDB's:
  'read_sorted_file',
  'filesort',
  'temporary_table',
  'window_functions_computation',
  'block-nl-join',
  'materialized',
  'subqueries',
  'expression_cache',
]

/**
 * Calls itself through `toNode` and `tableNode` until no known member is left. A member that
 * `OPERATION_KEYS` lacks is passed over, with all that lies below it.
 */
function childrenOf(step: PlanObject): { Plans?: PlanNode[] } {
  // The `flat` lets a single step and a list of steps go the same way. An absent member becomes
  // `[undefined]`, which the filter removes.
  const children = OPERATION_KEYS.flatMap((key) =>
    [step[key]]
      .flat()
      .filter(isRecord)
      .map((child) => toNode(key, child)),
  )
  return children.length > 0 ? { Plans: children } : {}
}

function toNode(key: string, step: PlanObject): PlanNode {
  if (key === 'table') return tableNode(step)
  // A join of plain tables shows the tables alone.
  if (key === 'nested_loop' && isRecord(step.table) && Object.keys(step).length === 1) {
    // So `nested_loop: [{ table: a }, { table: b }]` gives two table nodes side by side. An entry
    // with a second member keeps its own `Nested loop` node.
    return tableNode(step.table)
  }
  // `ordering_operation` becomes `Ordering operation`. Hyphens stay, as in `Block-nl-join`.
  const name = key.replaceAll('_', ' ')
  return { 'Node Type': name.charAt(0).toUpperCase() + name.slice(1), ...childrenOf(step) }
}

/**
 * Tables can have children too, such as a subquery that is materialized to fill them.
 */
function tableNode(table: PlanObject): PlanNode {
  // A table without an access type is shown as a full scan.
  const access = typeof table.access_type === 'string' ? table.access_type : 'ALL'
  // MySQL writes `rows_examined_per_scan`, MariaDB `rows`. A count of 0 is kept, since only
  // undefined moves on to the second.
  const rows = toNumber(table.rows_examined_per_scan) ?? toNumber(table.rows)
  // This cost includes the tables joined before this one, so those of neighbours must not be added
  // up.
  const cost = isRecord(table.cost_info) ? toNumber(table.cost_info.prefix_cost) : undefined
  return {
    'Node Type': access.toUpperCase() === 'ALL' ? 'Full scan' : `${access} scan`,
    ...(table.table_name ? { 'Relation Name': String(table.table_name) } : {}),
    ...(typeof table.key === 'string' && { 'Index Name': table.key }),
    ...(rows !== undefined && { 'Plan Rows': rows }),
    ...(cost !== undefined && { 'Total Cost': cost }),
    ...(typeof table.attached_condition === 'string' && { Filter: table.attached_condition }),
    ...childrenOf(table),
  }
}

/** MySQL writes its costs as texts. */
function toNumber(value: unknown): number | undefined {
  // `Number` would turn a blank text or null into 0, which would pass for a real cost.
  if (typeof value !== 'number' && (typeof value !== 'string' || value.trim() === ''))
    return undefined
  const number = Number(value)
  // `'12.50'` gives 12.5, while `'n/a'` gives NaN and so undefined.
  return Number.isFinite(number) ? number : undefined
}
