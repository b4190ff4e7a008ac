import { Plus } from 'lucide-react'
import { useEffect, useRef, useState, type DragEvent, type WheelEvent } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { runCommand } from '../../commands/run-command'
import { shortcut } from '../../ui/shortcut'
import { visibleTabs } from '../../commands/visible-tabs'
import type { Pane } from '../../store/tabs/pane-layout'
import { usePanes } from '../../store/panes/use-panes'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { Strip } from '../../ui/strip'
import { AllTabsMenu } from './all-tabs-menu'
import { StripTab } from './strip-tab'
import { TabMenu, type TabMenuPlace } from './tab-menu'

let draggedId: string | null = null // here, because a tab may be dropped on the strip of the other pane

/** The open tabs, or those of one pane. More than fit are scrolled sideways, and listed in a menu. */
export function TabStrip({ pane }: { pane?: Pane | undefined }) {
  usePanes((panes) => panes.secondary) // decides which tabs are there
  // One text, so that typing in a tab does not draw the strip.
  const ids = useSession(() =>
    visibleTabs(pane)
      .map(({ id }) => id)
      .join('\n'),
  ).split('\n')
  const shownId = useActiveTabSelect((tab) => tab?.id)
  const shownTitle = useActiveTabSelect((tab) => tab?.title)
  const isFocused = useSession((session) => session.activeTabId === shownId)
  const speaksSql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  const [menu, setMenu] = useState<TabMenuPlace | null>(null)
  const [renamedId, setRenamedId] = useState<string | null>(null)
  const [dropIndex, setDropIndex] = useState<number | null>(null)
  const list = useRef<HTMLDivElement>(null)
  const overflows = useOverflow(list, [ids.length, shownId, shownTitle].join('\n'))

  function dragOver(event: DragEvent) {
    if (draggedId === null) return
    event.preventDefault()
    const tabs = [...(list.current?.querySelectorAll('[role="tab"]') ?? [])]
    const before = tabs.findIndex((tab) => {
      const { left, width } = tab.getBoundingClientRect()
      return event.clientX < left + width / 2
    })
    const home = speaksSql ? 0 : 1 // nothing goes before the overview
    setDropIndex(before < 0 ? tabs.length : Math.max(home, before))
  }

  function drop(event: DragEvent) {
    if (draggedId === null || dropIndex === null) return
    event.preventDefault()
    const follower = ids.slice(dropIndex).find((id) => id !== draggedId)
    usePanes.getState().placeTab(draggedId, pane ?? 'primary', follower)
    endDrag()
  }

  function endDrag() {
    draggedId = null
    setDropIndex(null)
  }

  return (
    <Strip
      onDragOver={dragOver}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget as Node | null)) setDropIndex(null)
      }}
      onDrop={drop}
    >
      <div
        ref={list}
        role="tablist"
        aria-label="Open tabs"
        onWheel={scrollSideways}
        onDragEnd={endDrag}
        // Contained, so that what happens elsewhere in the window does not paint each tab again.
        className="flex min-w-0 scrollbar-none items-center gap-1 self-stretch overflow-x-auto contain-content"
      >
        {ids.map((id, index) => (
          <StripTab
            key={id}
            id={id}
            isActive={id === shownId}
            isQuiet={id === shownId && !isFocused}
            isHome={!speaksSql && index === 0}
            isRenamed={id === renamedId}
            dropMark={dropIndex === index ? 'before' : lastMark(index)}
            onRename={setRenamedId}
            onMenu={setMenu}
            onDragStart={startDrag}
          />
        ))}
      </div>
      {speaksSql && (
        <IconButton
          variant="plain"
          label={`New SQL query (${shortcut('newTab')})`}
          onClick={() => runCommand('newTab')}
        >
          <Plus />
        </IconButton>
      )}
      <span className="flex-1" />
      {overflows && <AllTabsMenu ids={ids} shownId={shownId} />}
      <TabMenu
        place={menu}
        ids={speaksSql ? ids : ids.slice(1)}
        onClose={() => setMenu(null)}
        onRename={setRenamedId}
      />
    </Strip>
  )

  function lastMark(index: number): 'after' | undefined {
    return dropIndex === ids.length && index === ids.length - 1 ? 'after' : undefined
  }
}

function startDrag(id: string): void {
  draggedId = id
}

function showActiveTab(list: HTMLElement | null): void {
  list
    ?.querySelector('[aria-selected="true"]')
    ?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>): void {
  if (deltaX === 0) currentTarget.scrollLeft += deltaY
}

/**
 * Whether the tabs do not all fit. Also scrolls to the shown tab. A new observer reports right after the
 * layout, so measuring there costs little.
 */
function useOverflow(
  list: { readonly current: HTMLElement | null },
  content: string, // what the widths of the tabs depend on
): boolean {
  const [overflows, setOverflows] = useState(false)
  useEffect(() => {
    const element = list.current
    if (!element) return
    const measure = () => {
      setOverflows(element.scrollWidth > element.clientWidth + 1)
      showActiveTab(element)
    }
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [list, content])
  return overflows
}
