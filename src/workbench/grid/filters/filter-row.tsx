// The strip above a table's rows: its filters, each of which the server applies.

import { ListFilter, Plus } from 'lucide-react'
import { useShownError } from '../../store/presentation/use-shown-error'
import { isHeldBack, showsOldRows } from '../../store/panes/error-view'
import { useActiveTab } from '../../store/panes/use-active-tab'
import { Button } from '../../ui/button'
import { lazyNamed } from '../../ui/lazy-named'
import { Notice } from '../../ui/notice'
import { Strip } from '../../ui/strip'
import { ShowSafeRun } from '../show-safe-run'
import { EditableFilterChip } from './filter-chip'
import { FilterPopover } from './filter-form'
import { SentQueryButton } from './sent-query-button'
import { useFilterColumns } from './use-filter-columns'

/**
 * Imported dynamically, so the strip does not load this module together with its own.
 */
const AskFilter = lazyNamed(() => import('../../ai/tasks/ask-filter'), 'AskFilter')

/**
 * How many column names the empty strip mentions before it ends with an ellipsis.
 */
const TEASED_COLUMNS = 3

/**
 * Draws nothing unless the active tab is a table. Without filters it offers one wide trigger; with
 * filters it shows their chips, a smaller add button and the query. An error appears below the
 * strip only while old rows are still shown: a query that was held back gets a notice with an
 * action to run it, any other error is printed as text.
 */
export function FilterRow() {
  const tab = useActiveTab()
  const shown = useShownError()
  // Stands after the hooks, since React needs the same hooks in the same order on every render,
  // whatever kind of tab is active.
  if (tab?.kind !== 'table') return null
  const { filters, sql, queryError } = tab
  return (
    <>
      <Strip className="@container/filters bg-background">
        {filters.length === 0 ? (
          <FilterTrigger />
        ) : (
          <>
            <div className="flex min-w-0 scrollbar-none gap-1 overflow-x-auto">
              {filters.map((filter) => (
                <EditableFilterChip key={filter.id} filter={filter} />
              ))}
            </div>
            <AddMoreFilters />
          </>
        )}
        <span className="flex-1" />
        <AskFilter />
        {filters.length > 0 && <SentQueryButton sql={sql} />}
      </Strip>
      {showsOldRows(tab) &&
        (isHeldBack(tab) ? (
          <Notice className="m-1.5" action={<ShowSafeRun size="xs" />}>
            {queryError}
          </Notice>
        ) : (
          <p className="max-h-20 shrink-0 overflow-auto border-b border-line bg-background px-3.5 py-1.5 font-mono text-12 wrap-anywhere whitespace-pre-wrap text-danger-text select-text">
            {shown(queryError)}
          </p>
        ))}
    </>
  )
}

/** The button that adds a filter. It looks like the field that it opens. */
function FilterTrigger() {
  const columns = useFilterColumns()
  // Columns id, name, email and city give "Filter by id, name, email…". Exactly three columns give
  // no ellipsis, and while none are loaded the label is "Add a filter".
  const names = columns.slice(0, TEASED_COLUMNS).map(({ name }) => name)
  const more = columns.length > TEASED_COLUMNS ? '…' : ''
  return (
    <FilterPopover>
      <button
        type="button"
        className="flex h-6.5 w-70 min-w-0 items-center gap-1.5 rounded-sm bg-control px-2 text-fg-3 outline-none focus-visible:shadow-focus"
      >
        <ListFilter />
        <span className="truncate">
          {names.length > 0 ? `Filter by ${names.join(', ')}${more}` : 'Add a filter'}
        </span>
      </button>
    </FilterPopover>
  )
}

/**
 * Stands outside the scrolling box of chips and does not shrink, so it stays in view however many
 * filters there are. In a narrow strip its label is hidden only visually and still names the
 * button for screen readers.
 */
function AddMoreFilters() {
  return (
    <FilterPopover>
      <Button type="button" variant="ghost" size="sm" className="shrink-0">
        <Plus />
        {/* In a narrow pane the room belongs to the filters. */}
        <span className="@max-[480px]/filters:sr-only">Add more filters</span>
      </Button>
    </FilterPopover>
  )
}
