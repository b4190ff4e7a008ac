import { Popover as Primitive } from 'radix-ui'
import { useState, type ComponentProps } from 'react'
import { cn } from './cn'
import { rememberOpener } from './focus-return'
import { useOpenWork } from './open-work'
import { PanelBoundary } from './panel-boundary'

export const Popover = Primitive.Root
export const PopoverTrigger = Primitive.Trigger
export const PopoverAnchor = Primitive.Anchor

// The menu bar lies over the top 24 px of the page.
const ROOM_AROUND = { top: 36, right: 12, bottom: 12, left: 12 }

/** A popover has a name for screen readers, unless what is inside has a role and a name of its own. */
export type PopoverContentProps = ComponentProps<typeof Primitive.Content> &
  ({ 'aria-label': string } | { role: 'presentation' })

/** A small form or a list tied to its button. For a menu, take `MenuContent`. */
export function PopoverContent(content: PopoverContentProps) {
  return (
    <Primitive.Portal>
      <Panel {...content} />
    </Primitive.Portal>
  )
}

// A component of its own, since the portal mounts it when the popover opens: so it forgets what
// was typed when it closes.
function Panel({
  className,
  onInput,
  onOpenAutoFocus,
  onCloseAutoFocus,
  children,
  ...content
}: ComponentProps<typeof Primitive.Content>) {
  const [isTyped, setTyped] = useState(false)
  useOpenWork(isTyped)
  return (
    <Primitive.Content
      data-popover=""
      align="start"
      side="bottom"
      sideOffset={6}
      collisionPadding={ROOM_AROUND}
      onInput={(event) => {
        onInput?.(event)
        if (!(event.target as Element).matches('[type="search"], [role="combobox"]')) setTyped(true)
      }}
      onOpenAutoFocus={(event) => {
        rememberOpener(event.currentTarget as Element)
        onOpenAutoFocus?.(event)
      }}
      onCloseAutoFocus={(event) => {
        onCloseAutoFocus?.(event)
        // The focus returns a moment after the choice, but not if what the choice has opened has it.
        if (document.activeElement !== document.body) event.preventDefault()
      }}
      className={cn(
        'z-50 w-72 animate-popover rounded-md bg-raised p-4 text-13 text-fg shadow-popover outline-none',
        className,
      )}
      {...content}
    >
      {/* Within a section, its header and footer are not taken for those of the window. */}
      <section className="contents">
        <PanelBoundary name="This menu">{children}</PanelBoundary>
      </section>
    </Primitive.Content>
  )
}
