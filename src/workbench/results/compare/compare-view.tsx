// The screen of a comparison: both sources, what counts as equal, and the rows that differ.

import { ArrowLeftRight } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { filterRows } from '../../store/compare/compare-records'
import type { CompareSession } from '../../store/compare/compare-session'
import { useCompare } from '../../store/compare/use-compare'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { EmptyState } from '../../ui/empty-state'
import { focusWork, takeIdleFocus } from '../../ui/focus-work'
import { IconButton } from '../../ui/icon-button'
import { CompareNotices } from './compare-notices'
import { DiffGrid } from './diff-grid'
import { bothReady, OptionsBar } from './options-bar'
import { RowDetail } from './row-detail'
import { SourceCard } from './source-card'
import { SummaryBar } from './summary-bar'

/**
 * Finds the comparison that belongs to the active tab. The tab id is also the key of the body, so
 * going to another comparison mounts a new one, and the selection and the state of the detail are
 * not carried over.
 */
export function CompareView() {
  const tabId = useActiveTabSelect((tab) => tab?.id ?? '')
  const session = useCompare(({ sessions }) => sessions.get(tabId))
  if (session) return <CompareBody key={tabId} session={session} />
  return (
    <EmptyState title="This comparison was closed. Open a new one from a result's Compare button." />
  )
}

function CompareBody({ session }: { session: CompareSession }) {
  const { tabId, a, b, phase, progress, result, resultFor, show } = session
  // The memo matters for more than speed: the selection below is tied to the identity of this
  // array. A new array on every render would drop the selection as soon as it was made.
  const rows = useMemo(() => (result ? filterRows(result.rows, new Set(show)) : []), [result, show])
  // The selection ends with another comparison, and when other kinds of rows are shown.
  const [selection, setSelection] = useState({ of: rows, index: -1 })
  // Compared during the render, so no effect has to reset it. If row 4 was selected and the filter
  // changes, rows is a new array, and the index is -1 in that same render.
  const selected = selection.of === rows ? selection.index : -1
  // Kept apart from the selection: once closed, the detail stays closed for the next row too,
  // until the button brings it back.
  const [showsDetail, setShowsDetail] = useState(true)
  // Undefined for index -1, which hides both the detail and its button.
  const row = rows[selected]

  // The focus goes to the side that is still empty, or to the rows once they are there.
  const view = useRef<HTMLDivElement>(null)
  // A boolean rather than the count, so the effect below runs when rows appear or vanish, but not
  // when a filter turns 10 rows into 7.
  const hasRows = rows.length > 0
  useEffect(() => {
    // A comparison can change while another tab is active, and must not pull the focus over to
    // itself.
    if (useSession.getState().activeTabId !== tabId) return
    // view.current is read when focus is called, after the elements are in place.
    takeIdleFocus({ focus: () => focusWork(view.current) })
  }, [tabId, hasRows])

  // The body has three states: without a result it tells what it is waiting for, with a result but
  // no rows it tells why, and otherwise it shows the grid. The progress bar lies over them, so it
  // takes no room and nothing moves when it appears.
  return (
    <div ref={view} className="flex min-h-0 flex-1 flex-col bg-background">
      <div className="flex max-h-2/5 shrink-0 items-start overflow-y-auto border-b border-line bg-surface">
        <SourceCard tabId={tabId} side="a" of={a} />
        <IconButton
          variant="plain"
          label="Swap A and B"
          className="mt-2"
          disabled={a.status === 'empty' && b.status === 'empty'}
          onClick={() => useCompare.getState().swap(tabId)}
        >
          <ArrowLeftRight />
        </IconButton>
        <SourceCard tabId={tabId} side="b" of={b} />
      </div>
      <OptionsBar session={session} />
      {bothReady(session) && <SummaryBar session={session} shownRows={rows.length} />}
      <CompareNotices session={session} />
      <div className="relative flex min-h-0 flex-1 flex-col">
        {phase === 'comparing' && (
          <span
            aria-hidden
            style={{ width: `${Math.round(progress * 100)}%` }}
            className="absolute top-0 left-0 z-30 h-0.5 bg-accent"
          />
        )}
        {!result || !resultFor ? (
          <WithoutRows>
            <Waiting session={session} />
          </WithoutRows>
        ) : rows.length === 0 ? (
          <WithoutRows>
            <NothingShown session={session} />
          </WithoutRows>
        ) : (
          <DiffGrid
            diff={result}
            sources={resultFor}
            rows={rows}
            selected={selected}
            onSelect={(index) => setSelection({ of: rows, index })}
          />
        )}
        {row &&
          result &&
          resultFor &&
          (showsDetail ? (
            <RowDetail
              diff={result}
              sources={resultFor}
              row={row}
              onClose={() => setShowsDetail(false)}
            />
          ) : (
            <Button
              type="button"
              variant="ghost"
              className="w-full shrink-0 rounded-none border-t border-line"
              onClick={() => setShowsDetail(true)}
            >
              Show row detail
            </Button>
          ))}
      </div>
    </div>
  )
}

/** Takes the focus until there are rows. */
function WithoutRows({ children }: { children: ReactNode }) {
  // With tabIndex -1 a script can focus this element, but the Tab key does not stop at it.
  return (
    <div tabIndex={-1} data-work="" className="flex min-h-0 flex-1 outline-none">
      {children}
    </div>
  )
}

/**
 * Explains why there is no result yet. An error on either side goes before loading, and loading
 * before an empty side, so with one side failed and the other still loading the failure is what
 * shows.
 */
function Waiting({ session }: { session: CompareSession }) {
  const { a, b, phase } = session
  const states = [a.status, b.status]
  if (bothReady(session)) {
    // The bar above counts, or the notice says why there is nothing to show.
    return <EmptyState title={phase === 'error' ? 'Nothing to compare' : 'Comparing…'} />
  }
  // Names the sides for the last hint: with A ready and B empty it reads "side B", and with
  // neither ready "side A and B".
  const missing = [a.status !== 'ready' && 'A', b.status !== 'ready' && 'B'].filter(Boolean)
  return (
    <EmptyState
      title={states.includes('error') ? 'One side did not load' : 'Compare two results'}
      hint={
        states.includes('error')
          ? 'Fix the query or pick another source, then the comparison runs by itself.'
          : states.includes('loading')
            ? 'Waiting for the query to finish…'
            : `Choose where side ${missing.join(' and ')} comes from. Staging against prod is one query on two connections.`
      }
    />
  )
}

/**
 * Tells two cases apart that both leave the list empty: differences exist but are filtered out, or
 * there are none.
 */
function NothingShown({ session: { result, options } }: { session: CompareSession }) {
  // Unchanged rows are taken out, so that whatever remains in the summary counts as something to
  // report. With 40 unchanged and zeros elsewhere the text says that all 40 rows match; a single
  // changed row leads to the hint about filters instead.
  const { unchanged = 0, ...others } = result?.summary ?? {}
  if (Object.values(others).some((count) => count > 0)) {
    return (
      <EmptyState
        title="Nothing to show"
        hint="Every kind of row is hidden. Turn a filter on above."
      />
    )
  }
  // A match that leaves columns out says so, or it would read as full equality.
  const ignored = options.ignore.length > 0 ? ' (ignored columns left out)' : ''
  return (
    <EmptyState
      title="No differences"
      hint={`All ${unchanged.toLocaleString()} rows match${ignored}. Turn on "same" to see them.`}
    />
  )
}
