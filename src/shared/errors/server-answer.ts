// Did the database itself answer with this error? Then the connection is alive, whatever the message
// says: a missing relation may well be called "econnreset".

import type { ErrorInfoSchema } from './error-info'

// Errors that end the connection: the server shuts down, crashed, is still starting, or ended the session.
const FAREWELL_SQLSTATES = ['57P01', '57P02', '57P03']

/** The code that we give to DuckDB's errors, which have none. */
export const DUCKDB_ERROR = 'DUCKDB_ERROR'

export function isServerAnswer(info: ErrorInfoSchema | undefined): boolean {
  if (!info) return false
  const { code, errno, sqlstate, type, status, name } = info
  if (status !== undefined) return true // of HTTP
  if (name === 'ReplyError') return true // of Redis
  if (code?.startsWith('SQLITE_') || code === DUCKDB_ERROR) return true
  // MySQL. Its number does not tell whether the connection lives on, which the session finds out: procedures
  // choose any number for their own errors, and MariaDB has other meanings for some.
  if (sqlstate !== undefined && errno !== undefined) return true
  if (type !== undefined && /^\d+$/.test(code ?? '')) return true // ClickHouse
  return isSqlstate(code) && !FAREWELL_SQLSTATES.includes(code)
}

/** EPIPE and EBUSY have five capitals too, but every SQLSTATE of PostgreSQL holds a digit. */
export function isSqlstate(code: unknown): code is string {
  return typeof code === 'string' && /^(?=.*\d)[0-9A-Z]{5}$/.test(code)
}
