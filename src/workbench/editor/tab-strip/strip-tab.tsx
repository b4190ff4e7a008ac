import { X } from 'lucide-react'
import { memo, type KeyboardEvent, type MouseEvent } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { shortcut } from '../../commands/shortcut'
import { editsOf } from '../../edits/edits-by-tab'
import { isTabDirty } from '../../store/is-tab-dirty'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { cn } from '../../ui/cn'
import { Dot } from '../../ui/dot'
import { Spinner } from '../../ui/spinner'
import { RenameTabField } from './rename-tab-field'
import { TabIcon } from './tab-icon'
import type { TabMenuPlace } from './tab-menu'

export interface StripTabProps {
  id: string
  isActive: boolean
  isQuiet: boolean // the keyboard is in the other pane
  isHome: boolean // the overview of Redis and OpenSearch, which stays open
  isRenamed: boolean
  dropMark: 'before' | 'after' | undefined // where a dragged tab would go
  onRename: (id: string | null) => void
  onMenu: (place: TabMenuPlace) => void
  onDragStart: () => void
}

export const StripTab = memo(function StripTab(props: StripTabProps) {
  const { id, isActive, isQuiet, isHome, isRenamed, dropMark, onRename, onMenu, onDragStart } =
    props
  const tab = useSession(
    useShallow(({ tabs, pendingEditsByTab }) => {
      const tab = tabs.find((candidate) => candidate.id === id)
      return {
        title: isHome ? 'Overview' : (tab?.title ?? ''),
        kind: tab?.kind ?? ('sql' as const),
        isPreview: tab?.preview === true,
        isRunning: tab?.queryRunState === 'running',
        isDirty: !isHome && tab !== undefined && isTabDirty(tab),
        edits: editsOf(pendingEditsByTab, id).length,
      }
    }),
  )
  const { setActiveTab, requestCloseTabs, pinTab } = useSession.getState()
  const hasMark = tab.edits > 0 || tab.isDirty

  function moveWithKeys(event: KeyboardEvent<HTMLElement>) {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const all = [...(event.currentTarget.parentElement?.querySelectorAll('[role="tab"]') ?? [])]
    const next = step && all[all.indexOf(event.currentTarget) + step]
    if (next instanceof HTMLElement) {
      next.focus()
      next.click()
    } else if (event.key === 'F2' && !isHome) onRename(id)
    else if (event.key === 'Delete' && !isHome) requestCloseTabs([id])
    else if (event.key === 'Enter' || event.key === ' ') setActiveTab(id)
    else return
    event.preventDefault()
  }

  function openMenu(event: MouseEvent) {
    event.preventDefault()
    if (!isHome) onMenu({ tabId: id, x: event.clientX, y: event.clientY })
  }

  return (
    <div
      role="tab"
      aria-selected={isActive}
      tabIndex={isActive ? 0 : -1}
      title={tab.isPreview ? `${tab.title} — double-click to keep it open` : tab.title}
      draggable={!isRenamed && !isHome}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = 'move'
        onDragStart()
      }}
      onPointerDown={(event) => event.button === 0 && setActiveTab(id)}
      onClick={({ detail: clicks }) => {
        if (!isActive) setActiveTab(id)
        if (clicks === 1 && tab.kind === 'sql') focusEditor()
      }}
      onAuxClick={(event) => event.button === 1 && !isHome && requestCloseTabs([id])}
      onDoubleClick={() => (tab.isPreview ? pinTab(id) : !isHome && onRename(id))}
      onContextMenu={openMenu}
      onKeyDown={moveWithKeys}
      className={cn(
        'group relative flex h-6.5 max-w-50 shrink-0 items-center gap-1.5 rounded-sm px-2 text-fg-2 outline-none',
        'focus-visible:shadow-focus',
        isActive ? 'text-fg' : 'hover:bg-hover',
        isActive && (isQuiet ? 'bg-control text-fg-2' : 'bg-thumb shadow-thumb'),
        dropMark &&
          "before:absolute before:inset-y-0 before:w-0.5 before:rounded-pill before:bg-accent before:content-['']",
        dropMark === 'before' && 'before:-left-0.75',
        dropMark === 'after' && 'before:-right-0.75',
      )}
    >
      {tab.isRunning ? (
        <Spinner aria-label="Running" />
      ) : (
        <TabIcon kind={tab.kind} className={isActive ? 'text-fg-2' : 'text-fg-3'} />
      )}
      {isRenamed ? (
        <RenameTabField id={id} title={tab.title} onDone={() => onRename(null)} />
      ) : (
        // A long schema must not hide the table's name, so that is cut off at its beginning.
        <span
          dir={tab.kind === 'table' ? 'rtl' : undefined}
          className={cn('truncate', tab.isPreview && 'italic')}
        >
          <bdi>{tab.title}</bdi>
        </span>
      )}
      {!isHome && (
        <span className="-mr-1 grid size-4 shrink-0 place-items-center">
          {hasMark && (
            <Dot
              tone={tab.edits > 0 ? 'warning' : 'neutral'}
              title={tab.edits > 0 ? stagedChanges(tab.edits) : 'Unsaved'}
              className="col-start-1 row-start-1 group-hover:hidden"
            />
          )}
          <button
            type="button"
            tabIndex={-1}
            aria-label={`Close ${tab.title}`}
            title={`Close (${shortcut('closeTab')})`}
            onPointerDown={(event) => event.stopPropagation()}
            onClick={(event) => {
              event.stopPropagation()
              requestCloseTabs([id])
            }}
            className={cn(
              'col-start-1 row-start-1 grid size-4 place-items-center rounded-xs text-fg-3 outline-none',
              'group-hover:visible hover:bg-control-hover hover:text-fg',
              (hasMark || !isActive) && 'invisible',
            )}
          >
            <X className="size-3" />
          </button>
        </span>
      )}
    </div>
  )
})

/** After a click one types; whoever moves with the keys stays in the strip. */
function focusEditor(): void {
  const { editorHidden, showEditor } = useWorkbench.getState()
  if (!editorHidden) showEditor()
}

function stagedChanges(count: number): string {
  return `${count.toLocaleString()} staged ${count === 1 ? 'change' : 'changes'}`
}
