import type { ComponentProps } from 'react'
import { cn } from './cn'

/** The pill that holds toolbar buttons side by side; `inset-ring-accent` and the like colour its edge. */
export function ToolbarGroup({ className, ...group }: ComponentProps<'div'>) {
  return (
    <div
      className={cn(
        'flex h-8.5 shrink-0 items-center rounded-pill bg-chrome p-0.75 inset-ring inset-ring-line-soft',
        className,
      )}
      {...group}
    />
  )
}

export function ToolbarDivider({ className }: { className?: string }) {
  return <span aria-hidden className={cn('mx-1 h-4.5 w-px shrink-0 bg-line', className)} />
}
