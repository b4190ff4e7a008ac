// The search in an index or a pattern: the query above, what it found below, and the fields beside both.

import { useEffect, useRef, useState, type RefObject } from 'react'
import { useOsStore, useSearchTab } from '../../store/opensearch/use-os-store'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { caretText, type OsCaret } from '../caret-text'
import { clearInspected } from '../clear-inspected'
import { isRunShortcut } from '../is-run-shortcut'
import { FieldPane } from './field-pane'
import { loadMapping } from './field-stats'
import { inspectedHit } from './inspect-hit'
import { isOfEarlierSearch, runSearch } from './run-search'
import { SearchBar } from './search-bar'
import { SearchFooter } from './search-footer'
import { DslEditor, QueryField } from './search-input'
import { keyOfHit, pageStart } from './search-pages'
import { SearchResults } from './search-results'
import { leavesOf, tabOf } from './search-tab'
import { useShownPage } from './use-shown-page'

const COLLAPSE_BELOW_PX = 800 // a window of 1440 has 812 beside its sidebars

/** Use the tab's id as the React `key` of this component. */
export function OsSearchView({ tabId, index }: { tabId: string; index: string }) {
  const state = useSearchTab(tabId)
  const { view, fieldPaneOpen } = state
  // The answer is a boolean and not the tab itself, whose text changes while the user types.
  const isOutdated = useSession(({ tabs }) =>
    isOfEarlierSearch(
      tabs.find(({ id }) => id === tabId),
      state,
    ),
  )
  const [caret, setCaret] = useState<OsCaret | null>(null)
  const box = useRef<HTMLDivElement>(null)
  const isNarrow = useIsNarrow(box)
  useInspectedHit(tabId)
  useEffect(() => {
    void loadMapping(tabId)
    return () => {
      // A notice doesn't outlast a visit to another tab. This also runs after the tab was closed,
      // and then there is no tab left to write for.
      if (tabOf(tabId)) useOsStore.getState().patchSearch(tabId, { notice: null })
    }
  }, [tabId])

  const dslHint = caret ? caretText(caret) : `${index} · POST /_search`
  // The caret stays in the state after the DSL editor is gone, so the view decides first which
  // hint is due.
  const hint = view === 'dsl' ? dslHint : `${index} · query_string`
  return (
    <div
      ref={box}
      onKeyDown={(event) => {
        // Key events bubble up to this box, so the shortcut also works from the field pane, the
        // bar and the results. Should the editor start the same search as well, runSearch drops
        // the second call, because that page of that body is already being asked for.
        if (!isRunShortcut(event)) return
        event.preventDefault()
        void runSearch(tabId)
      }}
      className="flex min-h-0 flex-1"
    >
      {fieldPaneOpen && !isNarrow && <FieldPane tabId={tabId} index={index} />}
      <div className="flex min-w-0 flex-1 flex-col">
        {view === 'dsl' ? (
          <DslEditor tabId={tabId} onCaret={setCaret} />
        ) : (
          <QueryField tabId={tabId} />
        )}
        <SearchBar
          tabId={tabId}
          hint={isOutdated ? 'Below: an earlier search' : hint}
          hasRoomForFields={!isNarrow}
        />
        <SearchResults tabId={tabId} index={index} />
        <SearchFooter tabId={tabId} />
      </div>
    </div>
  )
}

/** The details panel follows the selected hit, also when one comes back to the tab. */
function useInspectedHit(tabId: string): void {
  const { selected, mapping } = useSearchTab(tabId)
  const page = useShownPage(tabId)
  useEffect(() => {
    if (!page || selected === null) return
    const index = page.result.hits.findIndex((hit) => keyOfHit(hit) === selected)
    const hit = page.result.hits[index]
    // The selected key may belong to a hit of another page; the panel then gets nothing from here.
    if (!hit) return
    // Counts from 1 across pages: with 50 hits on the pages before, the third hit here is 50 + 2 +
    // 1 = 53.
    const rowNumber = pageStart(page) + index + 1
    const row = inspectedHit(hit, { tabId, rowNumber, leaves: leavesOf(mapping) })
    useWorkbench.getState().setInspectedRow(row)
    // Runs before each repeat of the effect too, so the old row is cleared before the new one is
    // set.
    return () => clearInspected(tabId)
  }, [tabId, page, selected, mapping])
}

function useIsNarrow(box: RefObject<HTMLElement | null>): boolean {
  const [isNarrow, setNarrow] = useState(false)
  useEffect(() => {
    // The box is rendered unconditionally, so the ref is filled by the time effects run.
    const element = box.current!
    const observer = new ResizeObserver(() => {
      // An element that isn't displayed has a width of 0. Skipping that keeps the last answer, so
      // the field pane isn't dropped while the view is hidden.
      if (element.clientWidth > 0) setNarrow(element.clientWidth < COLLAPSE_BELOW_PX)
    })
    // An observer reports once when it starts to observe, which gives the first real answer; until
    // then the box counts as wide.
    observer.observe(element)
    return () => observer.disconnect()
  }, [box])
  return isNarrow
}
