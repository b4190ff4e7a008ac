import type { ComponentProps } from 'react'
import { cn } from './cn'

/** The top of a full-page view: a `ViewTitle`, then its buttons, pushed right with `ml-auto`. */
export function ViewToolbar({ className, ...bar }: ComponentProps<'div'>) {
  return (
    <div
      className={cn(
        'flex h-9.5 shrink-0 items-center gap-2 border-b border-line bg-surface pr-2 pl-4 text-13',
        className,
      )}
      {...bar}
    />
  )
}
