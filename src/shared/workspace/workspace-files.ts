// A workspace folder shared by a team: what the page sees of its files, and what it may write.

import { z } from 'zod'
import type { ConnectionConfig, ConnectionEngine } from '../connections/connection-config'

export const VariableValueSchema = z.object({
  mode: z.enum(['text', 'number', 'date', 'boolean', 'null', 'raw']),
  value: z.string().max(100_000),
})
export type VariableValueSchema = z.infer<typeof VariableValueSchema>

export const QueryWriteSchema = z.object({
  path: z.string().max(300).optional(), // the file to write over
  folder: z.string().max(300).optional(), // where a new file goes
  name: z.string().min(1).max(200),
  description: z.string().max(2_000).optional(),
  connection: z.string().max(100).optional(), // a profile's id
  variables: z.record(z.string().max(100), VariableValueSchema).default({}),
  sql: z.string().max(1_000_000),
  baseRev: z.string().nullable().optional(),
  overwrite: z.boolean().optional(),
})
export type QueryWriteSchema = z.infer<typeof QueryWriteSchema>

export const SnippetSchema = z.object({
  name: z.string().min(1).max(120),
  prefix: z.string().min(1).max(60),
  description: z.string().max(500),
  body: z.string().max(100_000),
})
export type SnippetSchema = z.infer<typeof SnippetSchema>

export const NotebookSchema = z.object({
  name: z.string().min(1).max(200),
  connection: z.string().max(100).optional(),
  cells: z
    .array(
      z.object({
        id: z.string().min(1).max(100),
        kind: z.enum(['sql', 'md']),
        content: z.string().max(500_000),
      }),
    )
    .max(500),
})
export type NotebookSchema = z.infer<typeof NotebookSchema>

export interface WorkspaceSnapshot {
  readonly id: string
  readonly name: string
  readonly root: string
  readonly profiles: WorkspaceProfileView[]
  readonly queries: WorkspaceQueryEntry[]
  readonly snippets: SnippetSchema[]
  readonly snippetsRev: string // empty without a readable file
  readonly notebooks: WorkspaceNotebookEntry[]
  readonly problems: string[]
}

export interface WorkspaceProfileView {
  readonly id: string
  readonly name: string
  readonly engine: ConnectionEngine
  readonly group?: string
  readonly tag?: string
  readonly readOnly: boolean
  readonly hasPassword: boolean
  readonly needsPassword: boolean
  readonly summary: string
  readonly error?: string // why the profile's values could not be resolved
}

export interface WorkspaceQueryEntry {
  readonly path: string
  readonly name: string
  readonly description?: string
  readonly connection?: string
  readonly rev: string
}

export interface WorkspaceQuery extends WorkspaceQueryEntry {
  readonly variables: Record<string, VariableValueSchema>
  readonly sql: string
}

export interface WorkspaceNotebookEntry {
  readonly file: string
  readonly name: string
  readonly connection?: string
  readonly cellCount: number
  readonly rev: string
}

export interface RecentWorkspace {
  readonly path: string
  readonly name: string
}

export type WorkspaceWriteResult =
  | { readonly ok: true; readonly rev: string; readonly path: string; readonly file?: string }
  | {
      readonly ok: false
      readonly conflict: true
      readonly currentRev: string | null // null when the file is no longer there
    }

export interface WorkspaceProfileConfig {
  readonly config: ConnectionConfig // with an empty password
  readonly needsPassword: boolean
}
