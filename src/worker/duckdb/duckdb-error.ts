// DuckDB's messages as the user reads them.

import { errorText } from '../../shared/errors/error-text'
import { DUCKDB_ERROR } from '../../shared/errors/server-answer'
import { CANCELLED_BY_USER } from '../statement-refusals'

export function friendlyError(error: unknown): string {
  const message = errorText(error)
  if (/^interrupt error/i.test(message)) return CANCELLED_BY_USER
  return message.replace(/^(?:\w+ )?Error: /, '').trim() || message
}

/** Its code tells it from an error of the connection, whatever the message says. */
export function duckdbError(message: string, cause?: unknown): Error {
  return Object.assign(new Error(message, { cause }), { code: DUCKDB_ERROR })
}
