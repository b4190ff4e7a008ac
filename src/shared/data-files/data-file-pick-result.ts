// Which of the files that the user picked or dropped may be opened, and why the others may not.

import { z } from 'zod'

export const DataFilePickResult = z.object({
  files: z.array(z.string()), // paths
  problems: z.array(z.string()), // one text for each refused file
})
export type DataFilePickResult = z.infer<typeof DataFilePickResult>
