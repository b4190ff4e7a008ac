import { useEffect, useRef, type ComponentProps } from 'react'
import { cn } from './cn'
import { enterView } from './focus-work'

/**
 * The top of a full-page view: a `ViewTitle`, then its buttons, pushed right with `ml-auto`. When the view
 * opens, this moves the focus into it.
 */
export function ViewToolbar({ className, ...bar }: ComponentProps<'div'>) {
  const top = useRef<HTMLDivElement>(null)
  useEffect(() => enterView(top.current!), [])
  return (
    <div
      ref={top}
      tabIndex={-1}
      data-view-top=""
      className={cn(
        'flex h-9.5 shrink-0 items-center gap-2 border-b border-line bg-surface pr-2 pl-4 text-13 outline-none',
        className,
      )}
      {...bar}
    />
  )
}
