// Asks for the plan of one statement.

import { z } from 'zod'

export const ExplainRequest = z.object({
  sql: z.string().min(1),
  analyze: z.boolean(), // true runs the statement
  params: z.array(z.unknown()).optional(),
})
export type ExplainRequest = z.infer<typeof ExplainRequest>
