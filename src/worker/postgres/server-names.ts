// Which functions, operators and tables does a statement of ours mean? Anybody who may create objects in a schema of
// the search path can put a function there that fits the call better than the server's own, and it would run
// with the rights of the user who merely connects. So the server reads our questions with its own names alone.
// It computes the answer under the session's search path again, by which it shortens the names in it. Some of its own
// functions, such as the one that writes out a view, ask the catalogue while they compute. So until the answer is there,
// that path lacks the server's own schema, which is then searched first.

import type { InnerStatement } from './statement'

const KEPT_PATH = `'ketrel.search_path'`

/** For the rest of the transaction, names mean the server's own objects. Calls nothing by a bare name itself. */
const TAKE_SERVER_NAMES = `SELECT
  pg_catalog.set_config(${KEPT_PATH}, pg_catalog.current_setting('search_path'), true),
  pg_catalog.set_config('search_path', 'pg_catalog, pg_temp', true)`

// An empty name takes the place of the schema's, since the path may hold nothing else.
const TAKE_SESSION_NAMES = `SELECT
  pg_catalog.set_config('search_path', pg_catalog.regexp_replace(pg_catalog.current_setting(${KEPT_PATH}),
    E'(^|[,[:space:]])"?pg_catalog"?(?=$|[,[:space:]])', E'\\\\1""', 'gi'), true)`

const RESTORE_PATH = `SELECT
  pg_catalog.set_config('search_path', pg_catalog.current_setting(${KEPT_PATH}), true)`

/** What to run before the server reads a question, before it computes the answer, and after that. */
export const AROUND_QUESTION: Readonly<Record<'reading' | 'computing' | 'after', InnerStatement>> =
  {
    reading: { sql: TAKE_SERVER_NAMES },
    computing: { sql: TAKE_SESSION_NAMES },
    after: { sql: RESTORE_PATH },
  }

/** The same for a question in a message of several statements, within a transaction. */
export function withServerNames(question: string): string[] {
  return [TAKE_SERVER_NAMES, question, RESTORE_PATH]
}
