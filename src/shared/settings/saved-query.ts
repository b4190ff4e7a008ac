// A tab that the user saved under a name, to reopen it later: a SQL text or the view of a table.

import { z } from 'zod'
import { SavedVariableValue } from './variable-values'

// Every operator that a table tab offers: one that is missing here would make each later save of any
// saved query fail.
export const TableFilterOperator = z.enum([
  '=',
  '!=',
  '>',
  '<',
  '>=',
  '<=',
  'LIKE',
  'ILIKE',
  'NOT LIKE',
  'NOT ILIKE',
  'IN',
  'NOT IN',
  'BETWEEN',
  'IS NULL',
  'IS NOT NULL',
])
export type TableFilterOperator = z.infer<typeof TableFilterOperator>

export const SavedTableFilter = z.object({
  id: z.string(),
  column: z.string(),
  op: TableFilterOperator,
  value: z.string(),
  enabled: z.boolean().optional(), // absent means on
})
export type SavedTableFilter = z.infer<typeof SavedTableFilter>

export const SavedTableSort = z.object({ column: z.string(), direction: z.enum(['asc', 'desc']) })
export type SavedTableSort = z.infer<typeof SavedTableSort>

const common = {
  id: z.string(),
  name: z.string(),
  folder: z.string().optional(),
  favorite: z.boolean().optional(),
  createdAt: z.number(),
  updatedAt: z.number(),
}
const pageSize = z.int().min(1).default(50)

export const SavedQuery = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('sql'),
    ...common,
    sql: z.string(),
    variables: z.record(z.string(), SavedVariableValue).optional(),
    pageSize,
  }),
  z.object({
    kind: z.literal('table'),
    ...common,
    tableSchema: z.string(),
    tableName: z.string(),
    filters: z.array(SavedTableFilter).default([]),
    sort: z.array(SavedTableSort).default([]),
    hidden: z.array(z.string()).default([]), // column names
    sticky: z.array(z.string()).default([]),
    pageSize,
  }),
])
export type SavedQuery = z.infer<typeof SavedQuery>
