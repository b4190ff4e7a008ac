// What a tool gets to know of a call, what it may use, and what it leaves for the audit log.

import type { ColumnMeta, QueryResult, Row } from '../../../shared/results/query-result'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import type { McpCall } from '../protocol/mcp-handler'
import type { Proposals } from '../proposals/proposals'
import type { McpConnection } from './mcp-connections'

export interface ToolCall extends McpCall {
  readonly args: Record<string, unknown>
  /** Filled in by the tool as it goes, so that a failed call leaves what was known. */
  readonly audited: AuditedCall
}

export interface AuditedCall {
  connection?: McpConnection
  sql?: string
  rows?: number
}

export interface AuditedOutcome extends Readonly<AuditedCall> {
  readonly client: string
  readonly tool: string
  readonly outcome: 'ok' | 'denied' | 'error'
  readonly error?: string | undefined
  readonly durationMs: number
}

export type DatabaseNotes =
  { readonly state: 'off' | 'empty' } | { readonly state: 'on'; readonly text: string }

export interface ToolServices {
  readonly connections: () => readonly McpConnection[]
  readonly runRead: (
    connectionId: string,
    sql: string,
    maxRows: number,
    signal: AbortSignal,
  ) => Promise<QueryResult>
  readonly readSchema: (connectionId: string) => Promise<SchemaInfo>
  readonly maskRows: (
    connectionId: string,
    columns: readonly ColumnMeta[],
    rows: readonly Row[],
  ) => readonly Row[]
  readonly proposals: Proposals
  readonly notes: (connectionId: string) => DatabaseNotes
  /** Returns why the note cannot be kept, or undefined when it can. */
  readonly noteProblem: (connectionId: string, text: string) => string | undefined
  /** Takes out of an error what a client must not learn. It may quote the `released` texts. */
  readonly redact: (connectionId: string, text: string, released: readonly string[]) => string
  readonly audit: (call: AuditedOutcome) => void
}

/** An argument without the blanks around it; empty when it is missing or no text. */
export function textArg(args: Record<string, unknown>, name: string): string {
  const value = args[name]
  return typeof value === 'string' ? value.trim() : ''
}
