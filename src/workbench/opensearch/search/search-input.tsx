/*
 * Holds the two inputs for a query: one line of query_string text, and an editor for a whole JSON
 * body. Both show the text stored in the session's tab and write each change back there, so
 * neither has a copy that could differ. A run is therefore started with the tab's id alone.
 */
import { Search } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { DEFAULT_BODY } from '../../store/session/default-search-body'
import { useOsStore, useSearchTab } from '../../store/opensearch/use-os-store'
import { useSession } from '../../store/use-session'
import type { OsCaret } from '../caret-text'
import { OsCodeEditor } from '../os-code-editor'
import { SplitHandle } from '../split-handle'
import { setDslBody, setQueryString } from './change-search'
import { runSearch } from './run-search'
import { leavesOf } from './search-tab'

const FIRST_HEIGHT_PX = 220

/** One line of query_string text. */
export function QueryField({ tabId }: { tabId: string }) {
  // The fallback keeps the input controlled by React from the first render, also for a tab without
  // a text.
  const text = useSession(({ tabs }) => tabs.find(({ id }) => id === tabId)?.osQueryString ?? '')
  const field = useRef<HTMLInputElement>(null)
  // Effects of a child run before those of its parent, so this looks into the store before
  // OsSearchView starts to load the mapping.
  useEffect(() => {
    // A tab that was just opened is there to be written in.
    if (!useOsStore.getState().search.has(tabId)) field.current!.focus()
  }, [tabId])
  return (
    <form
      onSubmit={(event) => {
        // Enter submits the form, and the browser would otherwise load the page anew.
        event.preventDefault()
        void runSearch(tabId)
      }}
      className="flex h-9 shrink-0 items-center gap-2 bg-background px-3 focus-within:shadow-[inset_0_0_0_1px_var(--accent)]"
    >
      <Search className="shrink-0 text-fg-3" />
      <input
        ref={field}
        value={text}
        onChange={(event) => setQueryString(tabId, event.target.value)}
        aria-label="Query string"
        placeholder="status:200 AND user.id:* — query_string syntax (Enter to run)"
        spellCheck={false}
        autoComplete="off"
        className="h-full min-w-0 flex-1 font-mono text-13 outline-none placeholder:font-sans placeholder:text-fg-3"
      />
    </form>
  )
}

/** The whole body of the search. */
export function DslEditor({
  tabId,
  onCaret,
}: {
  tabId: string
  onCaret: (caret: OsCaret) => void
}) {
  // runSearch falls back on the same default, so what the editor shows is what is sent. An emptied
  // editor stays empty, as ?? replaces only null and undefined.
  const text = useSession(({ tabs }) => tabs.find(({ id }) => id === tabId)?.osBody ?? DEFAULT_BODY)
  const { mapping } = useSearchTab(tabId)
  // Lives as long as the editor does: after a switch to the other view and back it is 220 again.
  const [height, setHeight] = useState(FIRST_HEIGHT_PX)
  // A text field with a keyword sub-field is offered under both names, such as title and
  // title.keyword. The list stays the same array until the mapping changes.
  const fields = useMemo(
    () => leavesOf(mapping).flatMap(({ path, keyword }) => (keyword ? [path, keyword] : [path])),
    [mapping],
  )
  return (
    <>
      {/* In a low window the results keep some room. */}
      <div style={{ height }} className="max-h-3/5 min-h-0 shrink">
        <OsCodeEditor
          tabId={tabId}
          language="json"
          ariaLabel="Query DSL"
          value={text}
          onChange={(body) => setDslBody(tabId, body)}
          onRun={() => void runSearch(tabId)}
          onCaret={onCaret}
          fields={fields}
          className="h-full"
        />
      </div>
      <SplitHandle height={height} onResize={setHeight} />
    </>
  )
}
