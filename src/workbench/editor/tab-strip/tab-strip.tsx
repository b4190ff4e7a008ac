import { Plus } from 'lucide-react'
import { useEffect, useRef, useState, type DragEvent, type WheelEvent } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { runCommand } from '../../commands/run-command'
import { shortcut } from '../../commands/shortcut'
import { visibleTabs } from '../../commands/visible-tabs'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { Strip } from '../../ui/strip'
import { AllTabsMenu } from './all-tabs-menu'
import { StripTab } from './strip-tab'
import { TabMenu, type TabMenuPlace } from './tab-menu'

/** The open tabs. More than fit are scrolled sideways, and listed in a menu. */
export function TabStrip() {
  // One text, so that typing in a tab does not draw the strip.
  const ids = useSession(() =>
    visibleTabs()
      .map(({ id }) => id)
      .join('\n'),
  ).split('\n')
  const activeTabId = useSession((session) => session.activeTabId)
  const speaksSql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  const [menu, setMenu] = useState<TabMenuPlace | null>(null)
  const [renamedId, setRenamedId] = useState<string | null>(null)
  const [dropIndex, setDropIndex] = useState<number | null>(null)
  const dragged = useRef<string | null>(null)
  const list = useRef<HTMLDivElement>(null)
  const overflows = useOverflow(list, ids.length)

  useEffect(() => showActiveTab(list.current), [activeTabId, ids.length, overflows])

  function dragOver(event: DragEvent) {
    if (dragged.current === null) return
    event.preventDefault()
    const tabs = [...(list.current?.querySelectorAll('[role="tab"]') ?? [])]
    const before = tabs.findIndex((tab) => {
      const { left, width } = tab.getBoundingClientRect()
      return event.clientX < left + width / 2
    })
    setDropIndex(before < 0 ? tabs.length : before)
  }

  function drop(event: DragEvent) {
    event.preventDefault()
    const id = dragged.current
    if (id !== null && dropIndex !== null) {
      const from = ids.indexOf(id)
      useSession.getState().moveTab(id, dropIndex > from ? dropIndex - 1 : dropIndex)
    }
    endDrag()
  }

  function endDrag() {
    dragged.current = null
    setDropIndex(null)
  }

  return (
    <Strip>
      <div
        ref={list}
        role="tablist"
        aria-label="Open tabs"
        onWheel={scrollSideways}
        onDragOver={dragOver}
        onDrop={drop}
        onDragEnd={endDrag}
        className="flex min-w-0 scrollbar-none items-center gap-1 self-stretch overflow-x-auto"
      >
        {ids.map((id, index) => (
          <StripTab
            key={id}
            id={id}
            isActive={id === activeTabId}
            isHome={!speaksSql && index === 0}
            isRenamed={id === renamedId}
            dropMark={dropIndex === index ? 'before' : lastMark(index)}
            onRename={setRenamedId}
            onMenu={setMenu}
            onDragStart={() => (dragged.current = id)}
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
      {overflows && <AllTabsMenu ids={ids} />}
      <TabMenu place={menu} onClose={() => setMenu(null)} onRename={setRenamedId} />
    </Strip>
  )

  function lastMark(index: number): 'after' | undefined {
    return dropIndex === ids.length && index === ids.length - 1 ? 'after' : undefined
  }
}

function showActiveTab(list: HTMLElement | null): void {
  list?.querySelector('[aria-selected="true"]')?.scrollIntoView({ inline: 'nearest' })
}

function scrollSideways({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>): void {
  if (deltaX === 0) currentTarget.scrollLeft += deltaY
}

function useOverflow(list: { readonly current: HTMLElement | null }, count: number): boolean {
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
    measure()
    return () => observer.disconnect()
  }, [list, count])
  return overflows
}
