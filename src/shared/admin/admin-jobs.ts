// Backups and restores through PostgreSQL's own tools: what to run, which tools there are, and what a
// running job tells.

import { z } from 'zod'

const SafeString = z
  .string()
  .min(1)
  .refine((text) => !text.includes('\0'), 'must not contain NUL')
const jobs = z.int().min(1).max(32).optional() // parallel workers

export const BACKUP_FORMATS = ['custom', 'plain', 'directory', 'tar'] as const

export const BackupRequest = z.object({
  database: SafeString,
  format: z.enum(BACKUP_FORMATS).default('custom'),
  scope: z.enum(['all', 'dataOnly', 'schemaOnly']).default('all'),
  noOwner: z.boolean().default(false),
  noPrivileges: z.boolean().default(false),
  gzip: z.boolean().default(false), // of a plain script
  schemas: z.array(SafeString).default([]), // empty: all, as are tables
  tables: z.array(z.object({ schema: SafeString, table: SafeString })).default([]),
  jobs, // for a directory only
  outputPath: SafeString,
})
export type BackupRequest = z.infer<typeof BackupRequest>

export const RestoreRequest = z.object({
  filePath: SafeString,
  database: SafeString,
  kind: z.enum(['archive', 'plain']), // plain: a script of SQL
  clean: z.boolean().default(false), // drop objects before they are made anew
  ifExists: z.boolean().default(false),
  noOwner: z.boolean().default(false),
  noPrivileges: z.boolean().default(false),
  singleTransaction: z.boolean().default(false),
  jobs, // for an archive, outside a single transaction
})
export type RestoreRequest = z.infer<typeof RestoreRequest>

export const PickPathRequest = z.object({
  mode: z.enum(['save', 'open', 'directory']),
  title: z.string().optional(),
  defaultPath: z.string().optional(),
  filters: z.array(z.object({ name: z.string(), extensions: z.array(z.string()) })).optional(),
})
export type PickPathRequest = z.infer<typeof PickPathRequest>

export interface ToolInfo {
  readonly tool: 'pg_dump' | 'pg_restore' | 'psql'
  readonly path: string | null
  readonly version: string | null
  readonly major: number | null
  readonly error?: string // the tool is installed but did not report its version
}

export interface AdminJobStart {
  readonly jobId: string
  readonly command: string // as shown to the user, without secrets
}

// What a job reports: any number of 'log' events, then exactly one 'done'.
export type AdminJobEvent =
  | { readonly jobId: string; readonly type: 'log'; readonly text: string } // whole lines
  | {
      readonly jobId: string
      readonly type: 'done'
      readonly ok: boolean
      readonly canceled: boolean
      readonly exitCode: number | null
      readonly message: string | null
      readonly bytes?: number // of the one file that was written
    }
