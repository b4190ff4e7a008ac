// A change of a database's structure.

import { z } from 'zod'

export const DdlApplyRequest = z.object({
  connectionGen: z.int().min(0),
  transactional: z.array(z.string().min(1)).max(2_000), // all of them or none
  // CREATE and DROP INDEX CONCURRENTLY refuse to run in a transaction: one by one, afterwards
  concurrent: z.array(z.string().min(1)).max(200).default([]),
})
export type DdlApplyRequest = z.infer<typeof DdlApplyRequest>

export const DdlApplyResult = z.object({
  executed: z.int().min(0), // statements that took effect
  error: z
    .object({
      message: z.string(),
      statement: z.string(), // empty when the change failed before any statement
      index: z.int().min(0), // counted through both lists of the request
      mayBeCommitted: z.literal(true).optional(), // the commit was sent, and not answered
      transactionId: z.string().optional(), // by which the server can still be asked about that commit
    })
    .optional(),
})
export type DdlApplyResult = z.infer<typeof DdlApplyResult>
