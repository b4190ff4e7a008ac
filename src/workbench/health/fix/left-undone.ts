// Did a fix do what it says? PostgreSQL also answers without an error when it did nothing, or not all of it.

import type { QueryResult } from '../../../shared/results/query-result'

/** What to tell the user; undefined when the statement did its work. */
export function leftUndone({
  rows,
  notices = [],
}: Pick<QueryResult, 'rows' | 'notices'>): string | undefined {
  // pg_cancel_backend and pg_terminate_backend return false when the session no longer exists.
  if (rows.length === 1 && rows[0]?.[0] === false) {
    return 'The server found nothing to do. The session may have ended already.'
  }
  // Warnings are recognised by their code, since the word itself is in the server's language.
  const warnings = notices.filter(({ code }) => code?.startsWith('01'))
  if (warnings.length === 0) return undefined
  return `The server left something undone: ${warnings.map(({ message }) => message).join('\n')}`
}
