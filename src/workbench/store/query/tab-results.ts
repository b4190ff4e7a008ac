// The results that a tab keeps, and which of them it shows.

import type { PgNotice, QueryResult } from '../../../shared/results/query-result'

/** Copies the list: the runner goes on adding to its own, and views compare lists by identity. */
export function resultPatch(results: readonly QueryResult[], activeIndex: number) {
  const activeResultIndex = Math.max(0, Math.min(activeIndex, results.length - 1))
  return {
    queryResults: [...results],
    activeResultIndex,
    queryResult: results[activeResultIndex] ?? null,
  }
}

/** The last result with rows, so that a script ending in an UPDATE still shows what it selected. */
export function defaultActiveResultIndex(results: readonly QueryResult[]): number {
  const withRows = results.findLastIndex((result) => result.columns.length > 0)
  return withRows >= 0 ? withRows : Math.max(0, results.length - 1)
}

export function mergeNotices(
  first: readonly PgNotice[] = [],
  second: readonly PgNotice[] = [],
): PgNotice[] {
  const merged: PgNotice[] = []
  const seen = new Map<string, Set<string>>() // kinds by message, which may be too long to copy into a key
  for (const notice of [...first, ...second]) {
    const kinds = seen.get(notice.message) ?? new Set()
    const kind = `${notice.severity ?? ''} ${notice.code ?? ''}`
    if (!kinds.has(kind)) merged.push(notice)
    seen.set(notice.message, kinds.add(kind))
  }
  return merged
}
