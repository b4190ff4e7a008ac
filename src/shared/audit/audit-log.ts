// The audit log as the history screen reads it: which rows to list, and what each row says.

import { z } from 'zod'

export const AuditListOpts = z.object({
  connectionId: z.string().max(200).optional(),
  from: z.int().min(0).optional(), // milliseconds since the epoch, both bounds included
  to: z.int().min(0).optional(),
  outcome: z.enum(['ok', 'error']).optional(),
  text: z.string().max(500).optional(),
  limit: z.int().min(1).max(5_000).default(500),
  offset: z.int().min(0).default(0),
})
export type AuditListOpts = z.infer<typeof AuditListOpts>

export const AuditExportRequest = z.object({
  format: z.enum(['csv', 'json']),
  filter: AuditListOpts.omit({ limit: true, offset: true }).prefault({}),
})
export type AuditExportRequest = z.infer<typeof AuditExportRequest>

export type AuditSource =
  | 'editor'
  | 'grid-commit'
  | 'safe-run'
  | 'structure'
  | 'import'
  | 'ai'
  | 'notify'
  | 'health'
  | 'mcp'

export interface AuditEntry {
  readonly id: number
  readonly ts: number
  readonly connectionId: string | null
  readonly connectionName: string // as it was when the statement ran
  readonly dbUser: string
  readonly statement: string // its secrets are masked before it is stored
  readonly outcome: 'ok' | 'error'
  readonly error: string | null
  readonly affectedRows: number | null
  readonly durationMs: number | null
  readonly source: AuditSource
  readonly prevHash: string
  readonly hash: string // of this row's fields and of prevHash
}

export interface AuditVerification {
  readonly ok: boolean
  readonly checked: number // rows that passed
  readonly badId: number | null
  readonly reason: string | null
}

export type AuditExportResult =
  | { readonly ok: true; readonly path: string; readonly rows: number }
  | { readonly ok: false; readonly canceled: true }
