// The staged edits of one table, saved together or not at all.

import { z } from 'zod'

export const EditStatementKind = z.enum(['update', 'delete', 'insert'])
export type EditStatementKind = z.infer<typeof EditStatementKind>

export const EditStatement = z.object({
  sql: z.string().min(1), // with $1, $2, … for every engine
  params: z.array(z.union([z.string(), z.number(), z.boolean(), z.null()])).optional(),
  label: z.string().max(500).optional(), // names the edit in error messages
  kind: EditStatementKind.optional(),
})
export type EditStatement = z.infer<typeof EditStatement>

export const CommitEditBatchRequest = z.object({
  connectionGen: z.int().min(0), // the generation under which the edited rows were loaded
  updates: z.array(EditStatement).min(1),
})
export type CommitEditBatchRequest = z.infer<typeof CommitEditBatchRequest>

export const EditConflict = z.object({
  index: z.int().min(0),
  // no-match: the row was changed or deleted since it was loaded; duplicate: an insert hit a key
  reason: z.enum(['no-match', 'duplicate']),
})
export type EditConflict = z.infer<typeof EditConflict>
