// The application's copy of the tabs of one connection. The page stores them too, but its browser neither
// reports a write that failed nor keeps its storage when it starts on a full disk.

import { z } from 'zod'

export const TabCopy = z.object({
  connectionId: z.string(),
  savedAt: z.number(), // of two copies the later one counts
  strip: z.string().nullable(), // as the page stores it; null when no tab is left
})
export type TabCopy = z.infer<typeof TabCopy>
