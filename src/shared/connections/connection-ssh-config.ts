// The SSH tunnel of one connection.

import { z } from 'zod'
import { Port } from './connection-config'

export const ConnectionSshConfig = z.object({
  host: z.string().min(1),
  port: Port.default(22),
  user: z.string().min(1),
  password: z.string().default(''),
  privateKey: z.string().default(''),
  passphrase: z.string().default(''),
  privateKeyPath: z.string().default(''),
  useAgent: z.boolean().default(false),
})
export type ConnectionSshConfig = z.infer<typeof ConnectionSshConfig>
