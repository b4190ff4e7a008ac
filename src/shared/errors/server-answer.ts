// Did the database itself answer with this error? Then the connection is alive, whatever the message
// says: a missing relation may well be called "econnreset".

import type { ErrorInfoSchema } from './error-info'

// Errors that end the connection: the server shuts down, crashed, is still starting, or ended the session.
const FAREWELL_SQLSTATES = ['57P01', '57P02', '57P03']
const FAREWELL_MYSQL_NUMBERS = [
  1053, // server shutdown
  1152,
  1184, // connection aborted
  1927, // MariaDB: connection killed
  3169, // MySQL: session killed
  4031, // idle for too long
]

/** The code that we give to DuckDB's errors, which have none. */
export const DUCKDB_ERROR = 'DUCKDB_ERROR'

export function isServerAnswer(info: ErrorInfoSchema | undefined): boolean {
  if (!info) return false
  const { code, errno, sqlstate, type, status, name } = info
  if (status !== undefined) return true // of HTTP
  if (name === 'ReplyError') return true // of Redis
  if (code?.startsWith('SQLITE_') || code === DUCKDB_ERROR) return true
  if (sqlstate !== undefined && errno !== undefined && errno >= 1_000) {
    return !sqlstate.startsWith('08') && !FAREWELL_MYSQL_NUMBERS.includes(errno)
  }
  if (type !== undefined && /^\d+$/.test(code ?? '')) return true // ClickHouse
  return isSqlstate(code) && !FAREWELL_SQLSTATES.includes(code)
}

/** EPIPE and EBUSY have five capitals too, but every SQLSTATE of PostgreSQL holds a digit. */
export function isSqlstate(code: unknown): code is string {
  return typeof code === 'string' && /^(?=.*\d)[0-9A-Z]{5}$/.test(code)
}
