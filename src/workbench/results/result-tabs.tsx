import { CircleAlert, TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState, type ReactNode, type RefObject } from 'react'
import { kbd } from '../ui/shortcut'
import { clamp } from '../base/clamp'
import { computeRowWindow } from '../ui/row-window'
import { useShownError } from '../store/presentation/use-shown-error'
import { activeTab } from '../store/tabs/patch-tab'
import { useActiveTabSansSql } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { cn } from '../ui/cn'
import {
  hasPartialResults,
  hideErrorTab,
  isErrorTabActive,
  showErrorTab,
} from '../store/panes/error-view'
import { commandBadge, summarizeResult } from './statement-summary'
import { useStatementRows } from './statement-rows'

/** One tab for each statement of a script, and one for the error at which it stopped. */
export function ResultTabs() {
  const tab = useActiveTabSansSql()
  if (tab?.kind !== 'sql') return null
  return (tab.queryResults.length > 1 || hasPartialResults(tab)) && <Tabs tab={tab} />
}

/** Shows the result of a statement, also in place of the error. */
export function showStatementResult(index: number): void {
  const session = useSession.getState()
  const tab = activeTab(session)
  session.setActiveResultIndex(index)
  if (tab && hasPartialResults(tab)) hideErrorTab(tab)
}

const TAB_PX = 176 // at least; room for "Result 12  INSERT 1,204"
const TABS_OVERSCAN = 4

/** A script may have thousands of statements, so only the tabs in sight are drawn. */
function Tabs({ tab }: { tab: WorkbenchTab }) {
  const rows = useStatementRows()
  const engine = useSession((session) => session.activeConfig?.engine)
  const shown = useShownError()
  const showsError = isErrorTabActive(tab)
  const keys = `${kbd('⌥←').replace(/^⌘|^Ctrl\+/, '')}/→ to switch`
  const strip = useRef<HTMLDivElement>(null)
  const [scrolled, setScrolled] = useState(0)
  const drawn = computeRowWindow(rows.length, scrolled, screen.width, TAB_PX, TABS_OVERSCAN)
  useTabInView(strip, showsError ? rows.length : tab.activeResultIndex)
  useResultKeys(tab)
  return (
    <div
      ref={strip}
      role="tablist"
      aria-label={`Statement results · ${keys}`}
      onScroll={({ currentTarget }) => setScrolled(currentTarget.scrollLeft)}
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
      className="flex h-8 shrink-0 scrollbar-none overflow-x-auto border-b border-line bg-surface"
    >
      <div style={{ minWidth: drawn.topPadPx }} />
      {rows.slice(drawn.start, drawn.end).map(({ index, result, notices }) => (
        <ResultTab
          key={index}
          isSelected={!showsError && index === tab.activeResultIndex}
          title={`${summarizeResult(result, engine)} — ${keys}`}
          onClick={() => showStatementResult(index)}
        >
          Result {index + 1}{' '}
          <span className="truncate font-mono text-12 text-fg-2">
            {commandBadge(result, engine)}
          </span>
          {notices.length > 0 && <TriangleAlert className="text-warning-text" />}
        </ResultTab>
      ))}
      <div style={{ minWidth: drawn.bottomPadPx }} />
      {hasPartialResults(tab) && (
        <ResultTab
          isSelected={showsError}
          title={shown(tab.queryError) ?? ''}
          onClick={() => showErrorTab(tab)}
        >
          <CircleAlert className="text-danger-text" />
          Error{' '}
          {tab.queryFailedIn && (
            <span className="truncate text-12 text-fg-2">statement {rows.length + 1}</span>
          )}
        </ResultTab>
      )}
    </div>
  )
}

function ResultTab({
  isSelected,
  title,
  onClick,
  children,
}: {
  isSelected: boolean
  title: string
  onClick: () => void
  children: ReactNode
}) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={isSelected}
      title={title}
      onClick={onClick}
      style={{ minWidth: TAB_PX }}
      className={cn(
        'flex flex-1 items-center justify-center gap-1.5 border-r border-line-soft px-2 text-13 whitespace-nowrap text-fg-2 outline-none last-of-type:border-r-0',
        '-outline-offset-2 outline-accent hover:text-fg focus-visible:outline-2 focus-visible:outline-solid',
        isSelected && 'bg-selection font-medium text-fg',
      )}
    >
      {children}
    </button>
  )
}

/** Keeps the chosen tab in view, once a frame at most: measuring would hold up every statement of a script. */
function useTabInView(strip: RefObject<HTMLElement | null>, index: number) {
  useEffect(() => {
    const frame = requestAnimationFrame(() => {
      if (!strip.current) return
      const { scrollLeft, clientWidth } = strip.current
      const left = index * TAB_PX
      strip.current.scrollLeft = clamp(scrollLeft, left + TAB_PX - clientWidth, left)
    })
    return () => cancelAnimationFrame(frame)
  }, [strip, index])
}

/** Alt+Left and Alt+Right change the result, unless they move a text cursor. */
function useResultKeys(tab: WorkbenchTab) {
  const turn = useEffectEvent((event: KeyboardEvent) => {
    const { key, altKey, metaKey, ctrlKey, shiftKey } = event
    if (!altKey || metaKey || ctrlKey || shiftKey) return
    if (key !== 'ArrowLeft' && key !== 'ArrowRight') return
    if (document.activeElement?.closest('input, textarea, [contenteditable], .monaco-editor'))
      return
    if (useSession.getState().activeTabId !== tab.id) return
    event.preventDefault()
    useSession.getState().cycleActiveResult(key === 'ArrowLeft' ? -1 : 1)
    if (hasPartialResults(tab)) hideErrorTab(tab)
  })
  useEffect(() => {
    const pressed = (event: KeyboardEvent) => turn(event)
    window.addEventListener('keydown', pressed)
    return () => window.removeEventListener('keydown', pressed)
  }, [])
}
