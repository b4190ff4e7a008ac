// A ping checks that messages reach another process and come back. The answer says which process sent it, and when.

import { z } from 'zod'

export const PingRequest = z.object({ message: z.string() })
export type PingRequest = z.infer<typeof PingRequest>

export const PingResponse = z.object({
  echo: z.string(),
  via: z.enum(['main', 'worker']),
  timestamp: z.number(), // milliseconds since the epoch, on the clock of the process that answered
})
export type PingResponse = z.infer<typeof PingResponse>
