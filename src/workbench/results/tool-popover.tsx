import type { ReactNode } from 'react'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover'

export interface ToolPopoverProps {
  label: string
  title: string
  icon: ReactNode
  state?: ReactNode // what is set now, beside the icon; it makes the button look pressed
  heading: string
  actions?: ReactNode
  className?: string
  open?: boolean // for a panel that closes by itself
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

/** A button of the footer and the panel that opens above it. */
export function ToolPopover({
  label,
  title,
  icon,
  state,
  heading,
  actions,
  className,
  children,
  ...popover
}: ToolPopoverProps) {
  return (
    <Popover {...popover}>
      <PopoverTrigger asChild>
        <Button
          type="button"
          variant="ghost"
          size={state ? 'sm' : 'icon-24'}
          aria-label={label}
          aria-pressed={state ? true : undefined}
          title={title}
          className={cn('shrink-0 gap-1 tabular-nums', state && 'px-1.5')}
        >
          {icon}
          {state}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="end"
        aria-label={label}
        className={cn('w-80 p-0', className)}
        onOpenAutoFocus={(event) => {
          const content = event.currentTarget as Element
          const list = content.querySelector<HTMLElement>('input, [role="listbox"]')
          if (!list) return
          event.preventDefault()
          list.focus() // and not on a button that clears everything
        }}
      >
        <header className="flex h-9 items-center gap-1 border-b border-line pr-2 pl-3.5">
          <h2 className="min-w-0 flex-1 truncate text-12 font-semibold">{heading}</h2>
          {actions}
        </header>
        {children}
      </PopoverContent>
    </Popover>
  )
}
