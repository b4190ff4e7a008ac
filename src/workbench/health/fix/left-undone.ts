// Did a fix do what it says? PostgreSQL also answers without an error when it did nothing, or not all of it.

import type { QueryResult } from '../../../shared/results/query-result'

/** What to tell the user; undefined when the statement did its work. */
export function leftUndone({
  rows,
  notices = [],
}: Pick<QueryResult, 'rows' | 'notices'>): string | undefined {
  // Functions that end a session answer so when there is none.
  if (rows.length === 1 && rows[0]?.[0] === false) {
    return 'The server found nothing to do. The session may have ended already.'
  }
  // By the code, since the word for a warning is in the server's language.
  const warnings = notices.filter(({ code }) => code?.startsWith('01'))
  if (warnings.length === 0) return undefined
  return `The server left something undone: ${warnings.map(({ message }) => message).join('\n')}`
}
