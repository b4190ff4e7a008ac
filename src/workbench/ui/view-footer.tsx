import type { ComponentProps } from 'react'
import { cn } from './cn'

/** The bottom of a full-page view: one line of figures or hints, cut where the window ends. */
export function ViewFooter({ className, ...bar }: ComponentProps<'div'>) {
  return (
    <div
      className={cn(
        'flex h-9 shrink-0 items-center gap-2 overflow-hidden border-t border-line bg-surface px-4 text-12 whitespace-nowrap text-fg-2',
        className,
      )}
      {...bar}
    />
  )
}
