// Lists the statements of a run, each with its result and the server's notices, which may arrive before the result.

import { useMemo } from 'react'
import type { PgNotice, QueryResult } from '../../shared/results/query-result'
import { mergeNotices } from '../store/query/tab-results'
import { useActiveTabSelect } from '../store/panes/use-active-tab'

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
  return useMemo(() => {
    const early = new Map<number, PgNotice[]>()
    for (const { statementIndex, notice } of streamed ?? []) {
      const before = early.get(statementIndex)
      if (before) before.push(notice)
      else early.set(statementIndex, [notice])
    }
    return (results ?? []).map((result, index) => {
      const before = early.get(index)
      const { notices = NONE } = result // merged when the result arrived
      return { index, result, notices: before ? mergeNotices(notices, before) : notices }
    })
  }, [results, streamed])
}

export function useNoticeCount(): number {
  return useStatementRows().reduce((count, { notices }) => count + notices.length, 0)
}

const NONE: readonly PgNotice[] = []
