import { CircleAlert, TriangleAlert } from 'lucide-react'
import { useEffect, useEffectEvent, type ReactNode } from 'react'
import { kbd } from '../commands/shortcut'
import { useActiveTabSansSql } from '../store/use-active-tab'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/workbench-tab'
import { cn } from '../ui/cn'
import { hasPartialResults, hideErrorTab, isErrorTabActive, showErrorTab } from './error-view'
import { commandBadge, summarizeResult } from './statement-summary'
import { useStatementRows } from './statement-rows'

/** One tab for each statement of a script, and one for the error at which it stopped. */
export function ResultTabs() {
  const tab = useActiveTabSansSql()
  if (tab?.kind !== 'sql') return null
  return (tab.queryResults.length > 1 || hasPartialResults(tab)) && <Tabs tab={tab} />
}

/** Turns from the error, when there is one, to a result. */
export function showStatementResult(tab: WorkbenchTab, index: number): void {
  useSession.getState().setActiveResultIndex(index)
  if (hasPartialResults(tab)) hideErrorTab(tab)
}

function Tabs({ tab }: { tab: WorkbenchTab }) {
  const rows = useStatementRows()
  const showsError = isErrorTabActive(tab)
  const keys = `${kbd('⌥←').replace(/^⌘|^Ctrl\+/, '')}/→ to switch`
  useResultKeys(tab)
  return (
    <div
      role="tablist"
      aria-label={`Statement results · ${keys}`}
      className="flex h-8 shrink-0 scrollbar-none overflow-x-auto border-b border-line bg-surface"
    >
      {rows.map(({ index, result, notices }) => (
        <ResultTab
          key={index}
          isSelected={!showsError && index === tab.activeResultIndex}
          title={`${summarizeResult(result)} — ${keys}`}
          onClick={() => showStatementResult(tab, index)}
        >
          Result {index + 1}{' '}
          <span className="truncate font-mono text-12 text-fg-2">
            {commandBadge(result.command, result.rowCount, result.sql)}
          </span>
          {notices.length > 0 && <TriangleAlert className="text-warning-text" />}
        </ResultTab>
      ))}
      {hasPartialResults(tab) && (
        <ResultTab
          isSelected={showsError}
          title={tab.queryError ?? ''}
          onClick={() => showErrorTab(tab)}
        >
          <CircleAlert className="text-danger-text" />
          Error <span className="truncate text-12 text-fg-2">statement {rows.length + 1}</span>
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
      className={cn(
        'flex min-w-30 flex-1 items-center justify-center gap-1.5 border-r border-line-soft px-2 text-13 whitespace-nowrap text-fg-2 outline-none last:border-r-0',
        'transition-colors duration-(--dur-fast) hover:text-fg focus-visible:shadow-focus',
        isSelected && 'bg-selection font-medium text-fg',
      )}
    >
      {children}
    </button>
  )
}

/** Alt+Left and Alt+Right, unless they move a text cursor. */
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
