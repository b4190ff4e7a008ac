// In which schemas does the server look up what the user's SQL names without one?

import { z } from 'zod'

export const SearchPath = z.object({
  connectionGen: z.number(),
  schemas: z.array(z.string()), // that exist, the first of them being the one in which SQL makes new tables
  setting: z.string(), // as the server writes it, with names of schemas that do not exist
})
export type SearchPath = z.infer<typeof SearchPath>
