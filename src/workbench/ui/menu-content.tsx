import { Popover as Primitive } from 'radix-ui'
import { useRef, type ComponentProps, type MouseEvent } from 'react'
import { cn } from './cn'
import { Menu } from './menu'
import { PopoverContent } from './popover'

/**
 * The menu of a `PopoverTrigger`: `MenuItem`s, of which a chosen one closes it. A row that should leave
 * it open calls `preventDefault` on its click.
 */
export function MenuContent({
  'aria-label': label,
  children,
  className,
  ...content
}: ComponentProps<typeof PopoverContent>) {
  const closer = useRef<HTMLButtonElement>(null)

  function closeAfterChoice(event: MouseEvent) {
    const row = (event.target as Element).closest('[role^="menuitem"]')
    if (row && !event.defaultPrevented) closer.current?.click()
  }

  return (
    <PopoverContent
      role="presentation"
      className="flex max-h-(--radix-popover-content-available-height) w-auto max-w-100 flex-col p-0"
      {...content}
    >
      <Menu
        aria-label={label}
        className={cn('overflow-y-auto', className)}
        onClick={closeAfterChoice}
      >
        {children}
      </Menu>
      <Primitive.Close ref={closer} hidden tabIndex={-1} />
    </PopoverContent>
  )
}
