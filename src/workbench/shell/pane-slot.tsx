import { useEffect, useRef } from 'react'
import { PaneCanvas } from './pane-canvas'
import { PaneTabContext } from '../store/panes/pane-tab-context'
import { cn } from '../ui/cn'
import { focusWork } from '../ui/focus-work'
import type { Pane } from '../store/tabs/pane-layout'
import { usePanes } from '../store/panes/use-panes'

export interface PaneSlotProps {
  pane: Pane
  tabId: string | null // the tab it shows
  focused: boolean
}

/** One half of a split canvas. Its tab becomes the active one as soon as the user clicks or types in it. */
export function PaneSlot({ pane, tabId, focused }: PaneSlotProps) {
  const box = useRef<HTMLElement>(null)
  const takeFocus = () => usePanes.getState().focusPane(pane)

  useEffect(() => {
    const holder = document.activeElement
    if (!focused || box.current?.contains(holder)) return
    // Takes the focus from the other pane. Rows that are still loading here take it only when nothing has it.
    if (holder instanceof HTMLElement && holder.closest('[data-pane]')) holder.blur()
    focusWork(box.current)
  }, [focused])

  return (
    <PaneTabContext value={tabId}>
      <section
        ref={box}
        aria-label={pane === 'primary' ? 'Left pane' : 'Right pane'}
        data-pane={pane}
        data-focused={focused || undefined}
        // Runs before the handlers inside the pane, since those act on the active tab.
        onPointerDownCapture={takeFocus}
        onFocusCapture={takeFocus}
        className={cn(
          'flex min-w-0 flex-1 basis-0 flex-col overflow-hidden',
          pane === 'secondary' && 'border-l border-line',
        )}
      >
        <PaneCanvas pane={pane} />
      </section>
    </PaneTabContext>
  )
}
