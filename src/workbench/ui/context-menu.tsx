import { useLayoutEffect, useState, type ReactNode } from 'react'
import { MenuContent } from './menu-content'
import { Popover, PopoverAnchor } from './popover'

export interface ContextMenuProps {
  at: { x: number; y: number } | null // where the pointer was; null while closed
  onClose: () => void
  label: string
  children: ReactNode // `MenuItem`s
}

const GAP_PX = 2 // so that the next click does not hit the menu

/** The menu of a right click. Its owner keeps `at` from the event, after `event.preventDefault()`. */
export function ContextMenu({ at, onClose, label, children }: ContextMenuProps) {
  const [place, setPlace] = useState(at)
  if (at && (at.x !== place?.x || at.y !== place?.y)) setPlace(at) // stays where it is while it fades
  const [shown, setShown] = useState(children)
  if (at && children !== shown) setShown(children) // they stay while it fades, and keep the focus until then
  const [opener, setOpener] = useState<Element | null>(null)
  return (
    // Keyed, since a menu that is already open does not follow when its anchor jumps.
    <Popover
      key={`${place?.x} ${place?.y}`}
      open={at !== null}
      onOpenChange={(open) => !open && onClose()}
    >
      <PopoverAnchor
        className="pointer-events-none fixed size-0"
        style={{ left: place?.x, top: (place?.y ?? 0) + GAP_PX }}
      />
      <MenuContent
        aria-label={label}
        // Below the pointer, yet placed beside it: only then does a long menu move up until it fits.
        side="right"
        sideOffset={0}
        onOpenAutoFocus={() => {
          const { activeElement } = document
          if (activeElement !== document.body) setOpener(activeElement)
        }}
        onCloseAutoFocus={(event) => event.preventDefault()} // it would come a moment too late
      >
        <FocusReturn to={opener} />
        {at ? children : shown}
      </MenuContent>
    </Popover>
  )
}

/**
 * Gives the focus back as soon as the menu has gone, unless a click or a dialog has taken it meanwhile. A dialog that
 * opens a moment later then knows where it came from.
 */
function FocusReturn({ to }: { to: Element | null }) {
  useLayoutEffect(() => {
    if (!(to instanceof HTMLElement)) return
    return () =>
      queueMicrotask(() => {
        if (document.activeElement === document.body) to.focus({ preventScroll: true })
      })
  }, [to])
  return null
}
