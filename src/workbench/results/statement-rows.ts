// Lists the statements of a run, each with its result and the server's notices, which may arrive before the result.

import { useMemo } from 'react'
import type { PgNotice, QueryResult } from '../../shared/results/query-result'
import { mergeNotices } from '../store/query/tab-results'
import { useActiveTabSelect } from '../store/tabs/use-active-tab'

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
      const isQuiet = !result.notices?.length && !early.has(index) // true for most statements of a long script
      return {
        index,
        result,
        notices: isQuiet ? NONE : mergeNotices(result.notices, early.get(index)),
      }
    })
  }, [results, streamed])
}

export function useNoticeCount(): number {
  return useStatementRows().reduce((count, { notices }) => count + notices.length, 0)
}

const NONE: readonly PgNotice[] = []
