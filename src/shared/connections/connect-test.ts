// How a test of a connection went, stage by stage, and what a failed one means for the user.

import { z } from 'zod'
import { ConnectionEngine } from './connection-config'

export const ConnectStageSchema = z.object({
  id: z.enum(['ssh', 'dns', 'tcp', 'tls', 'login', 'database']),
  label: z.string(),
  status: z.enum(['ok', 'failed', 'skipped']),
  ms: z.number().optional(),
  note: z.string().optional(),
})
export type ConnectStageSchema = z.infer<typeof ConnectStageSchema>

// Why a connect failed, and what the user can do. Whoever creates one removes the
// connection's secrets from every text.
export const ConnectDiagnosisSchema = z.object({
  cause: z.string(), // "unknown" when no diagnosis applied
  title: z.string(),
  detail: z.string(),
  fixes: z.array(z.string()),
  field: z.enum(['host', 'port', 'user', 'password', 'database', 'ssl', 'ssh']).optional(),
  raw: z.string(), // the failure's own message, its codes in a second line
})
export type ConnectDiagnosisSchema = z.infer<typeof ConnectDiagnosisSchema>

export const ConnectTestResult = z.discriminatedUnion('ok', [
  z.object({
    ok: z.literal(true),
    serverVersion: z.string(),
    engine: ConnectionEngine.default('postgres'),
    stages: z.array(ConnectStageSchema).optional(),
    warning: ConnectDiagnosisSchema.optional(), // it works, but deserves a note
  }),
  z.object({
    ok: z.literal(false),
    message: z.string(),
    diagnosis: ConnectDiagnosisSchema.optional(),
    stages: z.array(ConnectStageSchema).optional(),
  }),
])
export type ConnectTestResult = z.infer<typeof ConnectTestResult>
