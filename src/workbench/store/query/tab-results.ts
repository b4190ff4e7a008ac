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
  const merged = new Map<string, PgNotice>()
  for (const notice of [...first, ...second]) {
    const key = JSON.stringify([notice.severity ?? '', notice.code ?? '', notice.message])
    if (!merged.has(key)) merged.set(key, notice)
  }
  return [...merged.values()]
}
