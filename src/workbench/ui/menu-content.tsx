import { Popover as Primitive } from 'radix-ui'
import { useRef, type ComponentProps, type MouseEvent, type ReactNode } from 'react'
import { cn } from './cn'
import { Menu } from './menu'
import { PopoverContent } from './popover'

export interface MenuContentProps extends Omit<ComponentProps<typeof Primitive.Content>, 'role'> {
  'aria-label': string
  /** Fields stand above or below the rows: inside the menu, screen readers would not find them. */
  above?: ReactNode
  below?: ReactNode
}

/**
 * The menu of a `PopoverTrigger`: `MenuItem`s, of which a chosen one closes it. A row that should leave
 * it open calls `preventDefault` on its click.
 */
export function MenuContent({
  'aria-label': label,
  above,
  below,
  children,
  className,
  ...content
}: MenuContentProps) {
  const closer = useRef<HTMLButtonElement>(null)

  function closeAfterChoice(event: MouseEvent) {
    const row = (event.target as Element).closest('[role^="menuitem"]')
    if (row && !event.defaultPrevented) closer.current?.click()
  }

  return (
    <PopoverContent
      className="flex max-h-(--radix-popover-content-available-height) w-auto max-w-100 flex-col p-0"
      {...content}
      role="presentation"
    >
      {above}
      <Menu
        aria-label={label}
        className={cn('overflow-y-auto', className)}
        onClick={closeAfterChoice}
      >
        {children}
      </Menu>
      {below}
      <Primitive.Close ref={closer} hidden tabIndex={-1} />
    </PopoverContent>
  )
}
