/*
 * Chooses what the result area of a search tab shows. An error comes first, then the state before
 * any result, then the result itself, under a warning if it is incomplete. For a result, the tab's
 * mode picks JSON, aggregations or the table of hits, with an empty state when there are no hits
 * to list.
 */
import { useMemo } from 'react'
import type { OsSearchResult } from '../../../shared/opensearch/records'
import { useSearchTab } from '../../store/opensearch/use-os-store'
import { EmptyState } from '../../ui/empty-state'
import { Notice } from '../../ui/notice'
import { kbd } from '../../ui/shortcut'
import { hitAsSent } from '../documents/hits-as-text'
import { JsonAnswer } from '../json-answer'
import { QueryErrorPanel } from '../query-error-panel'
import { RunningState } from '../running-state'
import { AggregationsView } from './aggregations-view'
import { HitsTable } from './hits-table'
import { pageStart } from './search-pages'
import { useShownPage } from './use-shown-page'

/** What the search found, or why there is nothing to see. The last result stays while the next one runs. */
export function SearchResults({ tabId, index }: { tabId: string; index: string }) {
  const { error, running, result } = useSearchTab(tabId)
  if (error !== null) return <QueryErrorPanel message={error} />
  if (!result) {
    if (running) return <RunningState label="Searching…" />
    const hint = `Press Run (${kbd('⏎')}) to see the documents of ${index}.`
    return <EmptyState title="No search yet" hint={hint} />
  }
  return (
    <>
      {result.incomplete && (
        <Notice tone="warning" className="m-2 max-h-20 shrink-0 overflow-y-auto">
          <strong>Some hits may be missing.</strong> {result.incomplete}
        </Notice>
      )}
      <Found tabId={tabId} result={result} />
    </>
  )
}

function Found({ tabId, result }: { tabId: string; result: OsSearchResult }) {
  const { mode } = useSearchTab(tabId)
  const { hits, aggregations } = result
  const page = useShownPage(tabId)
  // The table numbers its hits from here. With "from" 10 in the body and a page size of 50, page 2
  // starts at 10 + 2 × 50 = 110. The memo saves parsing the body on each render.
  const start = useMemo(() => (page ? pageStart(page) : 0), [page])
  if (mode === 'json') return <ResultAsJson result={result} />
  // The mode belongs to the tab, not to the result, so it may still be "aggs" when a search
  // returned none. Then the hits are shown instead.
  if (mode === 'aggs' && hasAggregations(result)) return <AggregationsView aggs={aggregations} />
  if (hits.length > 0) return <HitsTable tabId={tabId} hits={hits} start={start} />
  return (
    <EmptyState
      title="No hits"
      hint={
        hasAggregations(result)
          ? 'The query returned aggregations only — switch to Aggregations below.'
          : 'Nothing in this index matched the query.'
      }
    />
  )
}

export function hasAggregations({ aggregations }: OsSearchResult): boolean {
  // typeof null is "object" too, hence the second test. An empty object counts as no aggregations.
  return (
    typeof aggregations === 'object' &&
    aggregations !== null &&
    Object.keys(aggregations).length > 0
  )
}

function ResultAsJson({ result }: { result: OsSearchResult }) {
  const value = useMemo(() => {
    const { total, totalRelation, hits, aggregations } = result
    return {
      total: { value: total, relation: totalRelation },
      hits: hits.map(hitAsSent),
      ...(hasAggregations(result) && { aggregations }),
    }
  }, [result])
  return <JsonAnswer value={value} />
}
