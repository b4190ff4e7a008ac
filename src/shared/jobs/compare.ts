// One read-only statement whose result is compared with another.

import { z } from 'zod'

export const CompareRunRequest = z.object({
  connectionId: z.string().nullable(), // null: the open connection
  sql: z.string().min(1).max(200_000),
  maxRows: z.int().min(1).max(200_000).optional(),
  runId: z.string().min(1).max(100).optional(), // lets a run on another connection be cancelled
  secrets: z.record(z.string(), z.string().min(1)).optional(), // that no record may hold, by their variables
})
export type CompareRunRequest = z.infer<typeof CompareRunRequest>
