// The statements that were run, and what a listing of them may ask for.

import { z } from 'zod'

export const HistoryEntry = z.object({
  id: z.int(),
  connectionId: z.string().nullable(),
  sql: z.string(), // its secrets are masked before it is stored
  isCut: z.boolean().optional(), // a list has only the beginning of a long text; `history.text` reads it all
  rowCount: z.int().nullable(),
  durationMs: z.number().nullable(), // null for a failed statement and for a Safe Run
  error: z.string().nullable(),
  executedAt: z.number(),
})
export type HistoryEntry = z.infer<typeof HistoryEntry>

export const HistoryStatusFacet = z.enum(['all', 'ok', 'error'])
export type HistoryStatusFacet = z.infer<typeof HistoryStatusFacet>

// fast is under 100 ms, slow over 1,000 ms; an entry without a duration is none of the three
export const HistoryDurationFacet = z.enum(['all', 'fast', 'medium', 'slow'])
export type HistoryDurationFacet = z.infer<typeof HistoryDurationFacet>

export const HistoryListOpts = z.object({
  limit: z.int().min(1).max(5_000).optional(), // absent means 500
  connectionId: z.string().optional(),
  search: z.string().optional(),
  status: HistoryStatusFacet.optional(),
  duration: HistoryDurationFacet.optional(),
})
export type HistoryListOpts = z.infer<typeof HistoryListOpts>
