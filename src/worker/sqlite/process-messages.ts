// What the worker and a SQLite process tell each other.

import type { ExportBatch } from '../driver'
import type { ConnectionState } from './connection-state'
import type { Deliver, SqliteConnection } from './sqlite-connection'

/** What a session may ask of its connection, one call at a time. */
export type SqliteCalls = Pick<
  SqliteConnection,
  | 'version'
  | 'run'
  | 'export'
  | 'explain'
  | 'begin'
  | 'end'
  | 'applyEdits'
  | 'introspect'
  | 'copyTo'
>
export type CallName = keyof SqliteCalls
export type ArgsOf<Name extends CallName> =
  Parameters<SqliteCalls[Name]> extends [...infer Args, Deliver]
    ? Args
    : Parameters<SqliteCalls[Name]>
export type ValueOf<Name extends CallName> = Awaited<ReturnType<SqliteCalls[Name]>>

export type ToSqliteProcess =
  | { readonly kind: 'call'; readonly name: CallName; readonly args: readonly unknown[] }
  | { readonly kind: 'more' } // asks for the next batch
  | { readonly kind: 'stop'; readonly reason: string }

export type FromSqliteProcess = { readonly state?: ConnectionState } & (
  | { readonly kind: 'state' }
  | { readonly kind: 'batch'; readonly batch: ExportBatch }
  | { readonly kind: 'done'; readonly value: unknown }
  | { readonly kind: 'failed'; readonly error: SentError }
)

export interface SentError {
  readonly message: string
  readonly code?: string | undefined
  readonly editIndex?: number | undefined
  readonly name?: string | undefined
}
