// What the assistant may propose to do in the workbench, and how the workbench answers once the user has
// decided.

import { z } from 'zod'
import { ColumnSource } from '../results/query-result'

export const AgentActionName = z.enum([
  'show_table',
  'run_query',
  'propose_change',
  'open_in_editor',
  'remember',
  'forget',
])
export type AgentActionName = z.infer<typeof AgentActionName>

export const AiActionResult = z.object({
  requestId: z.string(),
  callId: z.string(),
  outcome: z.enum(['applied', 'rejected', 'failed', 'cancelled']),
  note: z.string().max(2000).optional(),
  memoryId: z.string().max(100).optional(), // the note that a "remember" stored
  // As the database worded it. It may quote row values, so the model sees it only where it may see rows.
  dbError: z.string().max(4000).optional(),
  data: z
    .object({
      columns: z.array(z.string()),
      dataTypes: z.array(z.string()).optional(),
      sources: z.array(z.array(ColumnSource)).optional(), // of each column, which an alias may hide
      pivotedFrom: z.array(z.string().nullable()).optional(), // where a name is a value: the column it is from
      rows: z.array(z.array(z.unknown())).max(200),
      rowCount: z.number(),
      isCut: z.boolean().optional(), // there are more rows than were read
    })
    .optional(),
})
export type AiActionResult = z.infer<typeof AiActionResult>
