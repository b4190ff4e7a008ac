// What did the server remark before it gave up a statement? That often tells why it did, so the notices stay with
// the error, from the driver to the page.

import type { PgNotice } from '../results/query-result'

export function noticesOf(thrown: unknown): readonly PgNotice[] {
  const notices = thrown instanceof Error && 'notices' in thrown ? thrown.notices : undefined
  return Array.isArray(notices) ? (notices as PgNotice[]) : []
}

/** Returns the same error, which keeps those notices from now on. */
export function withNotices<Thrown>(error: Thrown, notices: readonly PgNotice[] = []): Thrown {
  if (notices.length > 0 && error instanceof Error) Object.assign(error, { notices })
  return error
}
