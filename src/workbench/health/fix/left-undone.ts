// Did a fix do what it says? PostgreSQL also answers without an error when it did nothing, or not all of it.

import type { QueryResult } from '../../../shared/results/query-result'

export const NO_LONGER_TRUE =
  'Nothing was done: this has changed since the checks ran. They look again now.'

/** What to tell the user; undefined when the statement did its work. */
export function leftUndone({
  columns,
  rows,
  notices = [],
}: Pick<QueryResult, 'columns' | 'rows' | 'notices'>): string | undefined {
  // A fix chooses what it acts on by the reason for it.
  if (columns.length > 0 && rows.length === 0) return NO_LONGER_TRUE
  // pg_cancel_backend and pg_terminate_backend return false when the session no longer exists.
  if (rows.length === 1 && rows[0]?.[0] === false) {
    return 'The server found nothing to do. The session may have ended already.'
  }
  // Warnings are recognised by their code, since the word itself is in the server's language.
  const warnings = notices.filter(({ code }) => code?.startsWith('01'))
  if (warnings.length === 0) return undefined
  return `The server left something undone: ${warnings.map(({ message }) => message).join('\n')}`
}
