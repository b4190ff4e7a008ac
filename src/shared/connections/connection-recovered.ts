// What the page learns when a new session has taken the place of one whose connection was lost.

import { z } from 'zod'
import { ConnectionEngine } from './connection-config'

export const ConnectionRecovered = z.object({
  serverVersion: z.string(),
  engine: ConnectionEngine.default('postgres'),
  connectionGen: z.int().min(0),
  attempts: z.int().min(1),
  connectionId: z.string().optional(),
})
export type ConnectionRecovered = z.infer<typeof ConnectionRecovered>
