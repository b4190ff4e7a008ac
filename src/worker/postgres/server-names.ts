// Which functions, operators and tables does a statement of ours mean? Anybody who may create objects in a schema of
// the search path can put a function there that fits the call better than the server's own, and it would run
// with the rights of the user who merely connects. So the server reads our questions with its own names alone.
// It computes the answer under the session's search path again, by which it shortens the names in it.

import type { InnerStatement } from './statement'

const KEPT_PATH = `'ketrel.search_path'`

/** For the rest of the transaction, names mean the server's own objects. Calls nothing by a bare name itself. */
const TAKE_SERVER_NAMES = `SELECT
  pg_catalog.set_config(${KEPT_PATH}, pg_catalog.current_setting('search_path'), true),
  pg_catalog.set_config('search_path', 'pg_catalog, pg_temp', true)`

const TAKE_SESSION_NAMES = `SELECT
  pg_catalog.set_config('search_path', pg_catalog.current_setting(${KEPT_PATH}), true)`

/** What to run before the server reads a question, and before it computes the answer. */
export const AROUND_READING: readonly [before: InnerStatement, after: InnerStatement] = [
  { sql: TAKE_SERVER_NAMES },
  { sql: TAKE_SESSION_NAMES },
]

/** The same for a question in a message of several statements, within a transaction. */
export function withServerNames(question: string): string[] {
  return [TAKE_SERVER_NAMES, question, TAKE_SESSION_NAMES]
}
