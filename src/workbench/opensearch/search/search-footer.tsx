/*
 * Draws the strip below the results: the choice between table, JSON and aggregations, the time the
 * search took, the pager, the number of columns and the actions on documents. It keeps no state of
 * its own. Turning a page calls runSearch with the cursor of that page, and the strip changes when
 * the outcome reaches the tab's state.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useMemo } from 'react'
import { useOsStore, useSearchTab } from '../../store/opensearch/use-os-store'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { Segmented } from '../../ui/segmented'
import { Strip } from '../../ui/strip'
import { counted } from '../../../shared/plural'
import { formatMs } from '../display-texts'
import { DocumentActionsMenu } from './document-actions-menu'
import { runSearch } from './run-search'
import { lastPageText, nextPageCursor, rangeText } from './search-pages'
import { hasAggregations } from './search-results'
import { shownFields } from './search-tab'
import { useShownPage } from './use-shown-page'

/** How the result is looked at, its pages, and what can be done with its documents. */
export function SearchFooter({ tabId }: { tabId: string }) {
  const state = useSearchTab(tabId)
  const { result, notice, mode } = state
  // A notice is shown even without a result; with neither there is nothing to draw.
  if (!result && notice === null) return null
  // The mode is stored apart from the result and may still say "aggs" when there are none to show.
  // The control then marks "Data", since a value outside its options would leave nothing chosen.
  const hasAggs = result !== null && hasAggregations(result)
  // The column count adds 2 for _id and _score, which the table puts before the fields: 5 shown
  // fields make 7 columns.
  return (
    <div className="@container/footer shrink-0">
      <Strip footer className="justify-between gap-2 whitespace-nowrap">
        <div className="flex flex-1 basis-0 items-center gap-2">
          {result && (
            <Segmented
              ariaLabel="Result view"
              size="sm"
              options={[
                { value: 'data', label: 'Data' },
                { value: 'json', label: 'JSON' },
                ...(hasAggs ? [{ value: 'aggs' as const, label: 'Aggregations' }] : []),
              ]}
              value={mode === 'aggs' && !hasAggs ? 'data' : mode}
              onChange={(mode) => useOsStore.getState().patchSearch(tabId, { mode })}
            />
          )}
          {result && (
            <span
              className={cn(
                'w-0 grow truncate text-12 text-fg-2 tabular-nums',
                hasAggs && '@max-[720px]/footer:hidden',
              )}
            >
              {formatMs(result.took)}
            </span>
          )}
        </div>
        <Pager tabId={tabId} />
        <div className="flex flex-1 basis-0 items-center justify-end gap-2">
          {result && (
            <span className="w-0 grow truncate text-right text-12 text-fg-2 tabular-nums @max-[560px]/footer:hidden">
              {counted(shownFields(state).length + 2, 'column')}
            </span>
          )}
          <DocumentActionsMenu tabId={tabId} />
        </div>
      </Strip>
    </div>
  )
}

/**
 * Shows which hits are on the page, and turns pages. After a copy or a deletion, its outcome stands there until the
 * next run. While a search is under way the buttons are dimmed, but keep the focus.
 */
function Pager({ tabId }: { tabId: string }) {
  // Entry n of cursors is the cursor that page n was asked with, starting with {} for page 0. On
  // page 2 the list is [{}, c1, c2], so going back asks for page 1 with c1. There is no entry for
  // the page ahead; its cursor has to be worked out from the hits on show.
  const { page, cursors, notice, running } = useSearchTab(tabId)
  const shown = useShownPage(tabId)
  // Null on the last page that can be reached, which disables the button and lets its title tell
  // why.
  const next = useMemo(() => shown && nextPageCursor(shown), [shown])
  const text = notice ?? (shown && rangeText(shown))
  // Unlike disabled, aria-disabled doesn't stop clicks, so both handlers test running themselves.
  // Without that, "Previous page" pressed while the next page loads would cancel that search and
  // start another.
  return (
    <div className="flex min-w-0 items-center gap-1 tabular-nums">
      {shown && (
        <IconButton
          variant="plain"
          label="Previous page"
          disabled={page === 0}
          aria-disabled={running || undefined}
          onClick={() => running || void runSearch(tabId, page - 1, cursors[page - 1])}
        >
          <ChevronLeft />
        </IconButton>
      )}
      <span role="status" title={text ?? undefined} className="truncate select-text">
        {text}
      </span>
      {shown && (
        <IconButton
          variant="plain"
          label="Next page"
          title={next ? 'Next page' : lastPageText(shown)}
          disabled={!next}
          aria-disabled={running || undefined}
          onClick={() => next && !running && void runSearch(tabId, page + 1, next)}
        >
          <ChevronRight />
        </IconButton>
      )}
    </div>
  )
}
