/*
 * Draws one tab of a strip and turns pointer and keyboard input into actions. Its id leads to the
 * tab and its staged edits in the session store, and activating, pinning and closing go straight
 * back there. Renaming, the menu and dragging are handed to the parent through callbacks, and the
 * parent says through props which tab is renamed or marked for a drop. The home tab can be
 * activated, but not renamed, dragged or closed from here.
 */
import { X } from 'lucide-react'
import { memo, type KeyboardEvent, type MouseEvent } from 'react'
import { plural } from '../../../shared/plural'
import { shortcut } from '../../ui/shortcut'
import { editsOf } from '../../store/edits/edits-by-tab'
import { isTabDirty } from '../../store/tabs/is-tab-dirty'
import { structureEditCount } from '../../store/structure/structure-edits'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { arrowTarget } from '../../ui/arrow-target'
import { cn } from '../../ui/cn'
import { Dot } from '../../ui/dot'
import { PointerTool } from '../../ui/pointer-tool'
import { Spinner } from '../../ui/spinner'
import { RenameTabField } from './rename-tab-field'
import { TabIcon } from './tab-icon'
import type { TabMenuPlace } from './tab-menu'
import { tabsById } from './tabs-by-id'

export interface StripTabProps {
  id: string
  isActive: boolean
  isQuiet: boolean // the keyboard is in the other pane
  isHome: boolean // the overview of Redis and OpenSearch, which stays open
  isRenamed: boolean
  dropMark: 'before' | 'after' | undefined // where a dragged tab would go
  /**
   * The id starts renaming, null ends it.
   */
  onRename: (id: string | null) => void
  onMenu: (place: TabMenuPlace) => void
  onDragStart: (id: string) => void
}

/**
 * With memo, a tab renders again only when a prop or a selected value changes. This helps only if
 * the parent passes the same callbacks each time.
 */
export const StripTab = memo(function StripTab(props: StripTabProps) {
  const { id, isActive, isQuiet, isHome, isRenamed, dropMark, onRename, onMenu, onDragStart } =
    props
  // These selectors run for every open tab at every key, so they build nothing.
  const tab = useSession(({ tabs }) => tabsById(tabs).get(id))
  // Selects the count, not the list, so an edit that leaves the number as it was causes no render.
  const rowEdits = useSession(({ pendingEditsByTab }) => editsOf(pendingEditsByTab, id).length)
  // The strip may still hold an id whose tab has gone. This return has to stay below the hooks,
  // which must run in the same order at each render.
  if (!tab) return null
  const edits = rowEdits + structureEditCount(tab.structureEdits)
  const { setActiveTab, requestCloseTabs, pinTab } = useSession.getState()
  const title = isHome ? 'Overview' : tab.title
  const hasMark = edits > 0 || isTabDirty(tab)

  function moveWithKeys(event: KeyboardEvent<HTMLElement>) {
    if (event.ctrlKey || event.metaKey || event.altKey) return // a command, such as running this tab
    // The neighbours are read from the DOM, so the arrows follow the order on screen. This relies
    // on the tabs being direct children of one parent.
    const all = [...(event.currentTarget.parentElement?.children ?? [])]
    const position = all.indexOf(event.currentTarget)
    // No target becomes -1, which finds no element, and the other keys are tried.
    const next =
      all[arrowTarget(event.key, ['ArrowLeft', 'ArrowRight'], position, all.length) ?? -1]
    if (next instanceof HTMLElement) {
      next.focus()
      // A click made by code has a `detail` of 0, so `onClick` activates the tab without moving
      // the focus to the editor.
      next.click()
    } else if (event.key === 'F2' && !isHome) onRename(id)
    else if (event.key === 'Delete' && !isHome) requestCloseTabs([id])
    else if (event.key === 'Enter' || event.key === ' ') setActiveTab(id)
    else return
    // Reached only by keys handled above; the others keep what the browser does with them.
    event.preventDefault()
  }

  function openMenu(event: MouseEvent) {
    // The browser's own menu stays away on the home tab too, although no menu opens there.
    event.preventDefault()
    if (!isHome) onMenu({ tabId: id, x: event.clientX, y: event.clientY })
  }

  return (
    <div
      role="tab"
      aria-selected={isActive}
      tabIndex={isActive ? 0 : -1}
      title={tab.preview ? `${title} — double-click to keep it open` : title}
      draggable={!isRenamed && !isHome}
      onDragStart={(event) => {
        event.dataTransfer.effectAllowed = 'move'
        onDragStart(id)
      }}
      onPointerDown={(event) => event.button === 0 && setActiveTab(id)}
      onClick={({ detail: clicks }) => {
        // Pressing the main button has usually activated the tab already. This serves clicks
        // without a press, such as those from the arrow keys.
        if (!isActive) setActiveTab(id)
        // The second click of a double click has a `detail` of 2, so it does not ask for the
        // editor again just before renaming begins.
        if (clicks === 1 && tab.kind === 'sql') focusEditor()
      }}
      onAuxClick={(event) => event.button === 1 && !isHome && requestCloseTabs([id])}
      onDoubleClick={() => (tab.preview ? pinTab(id) : !isHome && onRename(id))}
      onContextMenu={openMenu}
      onKeyDown={moveWithKeys}
      className={cn(
        'group flex h-6.5 max-w-50 shrink-0 items-center gap-1.5 rounded-sm px-2 text-fg-2 outline-none',
        'focus-visible:shadow-focus',
        isActive ? 'text-fg' : 'hover:bg-hover',
        isActive && (isQuiet ? 'bg-control text-fg-2' : 'bg-thumb shadow-thumb'),
        dropMark &&
          "relative before:absolute before:inset-y-0 before:w-0.5 before:rounded-pill before:bg-accent before:content-['']",
        dropMark === 'before' && 'before:-left-0.75',
        dropMark === 'after' && 'before:-right-0.75',
      )}
    >
      {tab.queryRunState === 'running' ? (
        <Spinner aria-label="Running" />
      ) : (
        <TabIcon kind={tab.kind} className={isActive ? 'text-fg-2' : 'text-fg-3'} />
      )}
      {isRenamed ? (
        <RenameTabField id={id} title={title} onDone={() => onRename(null)} />
      ) : (
        // A long schema must not hide the table's name, so that is cut off at its beginning.
        <span
          dir={tab.kind === 'table' ? 'rtl' : undefined}
          className={cn('truncate', tab.preview && 'pr-0.5 italic')}
        >
          <bdi>{title}</bdi>
        </span>
      )}
      {!isHome && (
        <span className="-mr-1 grid size-4 shrink-0 place-items-center">
          {hasMark && (
            <Dot
              tone={edits > 0 ? 'warning' : 'neutral'}
              title={edits > 0 ? stagedChanges(edits) : 'Unsaved'}
              className="col-start-1 row-start-1 group-hover:hidden"
            />
          )}
          <PointerTool
            tip={`Close (${shortcut('closeTab')})`}
            onPress={() => requestCloseTabs([id])}
            className={cn(
              'col-start-1 row-start-1 grid size-4 place-items-center rounded-xs text-fg-3 outline-none',
              'group-hover:visible hover:bg-control-hover hover:text-fg',
              (hasMark || !isActive) && 'invisible',
            )}
          >
            <X className="size-3" />
          </PointerTool>
        </span>
      )}
    </div>
  )
})

/** Focuses the editor after a click on a tab. With the arrow keys, the focus stays in the strip. */
function focusEditor(): void {
  // A hidden editor stays hidden: choosing a tab must not open it.
  const { editorHidden, showEditor } = useWorkbench.getState()
  if (!editorHidden) showEditor()
}

function stagedChanges(count: number): string {
  return `${count.toLocaleString()} staged ${plural(count, 'change')}`
}
