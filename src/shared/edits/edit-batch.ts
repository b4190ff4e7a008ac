// The staged edits of one table, saved together or not at all.

import { z } from 'zod'

export const EditStatementKind = z.enum(['update', 'delete', 'insert'])
export type EditStatementKind = z.infer<typeof EditStatementKind>

const EditParams = z.array(z.union([z.string(), z.number(), z.boolean(), z.null()]))
const RowLookup = z.object({ sql: z.string().min(1), params: EditParams })
export type RowLookup = z.infer<typeof RowLookup>

export const EditStatement = z.object({
  sql: z.string().min(1), // with $1, $2, … for every engine
  params: EditParams.optional(),
  label: z.string().max(500).optional(), // names the edit in error messages
  kind: EditStatementKind.optional(),
  rows: z.int().min(1).optional(), // how many rows it changes, when it is not one
  table: z.object({ schema: z.string(), name: z.string() }).optional(),
  returning: z.string().optional(), // insert: the columns of the grid, as SQL, to return as they were stored
  newRow: RowLookup.optional(), // insert: finds the same afterwards, on servers that return nothing
  // Reads up to a hundred updated rows once all edits have run, in the columns of the grid. Each begins with the
  // index of its statement.
  changedRows: RowLookup.optional(),
  // Set when an edit that found no row is tried again. It now finds its row by the key
  // alone, and these queries show why it found none.
  watch: z
    .object({
      asLoaded: RowLookup,
      row: RowLookup,
      mayMove: z.literal(true).optional(), // a row that is not found may still exist under another row id
    })
    .optional(),
})
export type EditStatement = z.infer<typeof EditStatement>

export const CommitEditBatchRequest = z.object({
  connectionGen: z.int().min(0), // the generation under which the edited rows were loaded
  updates: z.array(EditStatement).min(1),
})
export type CommitEditBatchRequest = z.infer<typeof CommitEditBatchRequest>

export const EditConflict = z.object({
  index: z.int().min(0),
  // no-match: the row was changed or deleted since it was loaded; duplicate: an insert hit a key;
  // kept: the row is as it was loaded, and the server leaves it so
  reason: z.enum(['no-match', 'duplicate', 'kept']),
  message: z.string().optional(), // the server's, which names the key that an insert hit
})
export type EditConflict = z.infer<typeof EditConflict>

export const EditBatchAnswer = z.object({
  applied: z.int().min(0), // how many edits are saved now
  conflicts: z.array(EditConflict).optional(),
  // New and changed rows as the server stored them, in the columns of the grid. One that it doesn't show is missing.
  stored: z.array(z.object({ index: z.int().min(0), values: z.array(z.unknown()) })).optional(),
  // Only for tables that cannot undo a change: the edits that stay saved although others failed,
  // and what ended the batch, unless it was a conflict.
  savedAlone: z.array(z.int().min(0)).optional(),
  failure: z.object({ index: z.int().min(0), message: z.string() }).optional(),
})
export type EditBatchAnswer = z.infer<typeof EditBatchAnswer>
