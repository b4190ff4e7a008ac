// What each statement of a run gave, and what the server said meanwhile: with the result, or before it.

import { useMemo } from 'react'
import type { PgNotice, QueryResult } from '../../shared/results/query-result'
import { mergeNotices } from '../store/tab-results'
import { useActiveTabSelect } from '../store/use-active-tab'

export interface StatementRow {
  readonly index: number
  readonly result: QueryResult
  readonly notices: readonly PgNotice[]
}

export function useStatementRows(): readonly StatementRow[] {
  const { results, streamed } = useActiveTabSelect((tab) => ({
    results: tab?.queryResults,
    streamed: tab?.queryNotices,
  }))
  return useMemo(
    () =>
      (results ?? []).map((result, index) => ({
        index,
        result,
        notices: mergeNotices(
          result.notices,
          streamed?.filter(({ statementIndex }) => statementIndex === index).map(noticeOf),
        ),
      })),
    [results, streamed],
  )
}

export function useNoticeCount(): number {
  return useStatementRows().reduce((count, { notices }) => count + notices.length, 0)
}

function noticeOf({ notice }: { readonly notice: PgNotice }): PgNotice {
  return notice
}
