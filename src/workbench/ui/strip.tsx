import type { ComponentProps } from 'react'
import { cn } from './cn'

/**
 * A bar of 36 px: tabs, filters, an editor's buttons, the head of a panel. Its line lies below it, or
 * above it as a footer. For one on the canvas itself, set `bg-background`.
 */
export function Strip({
  footer = false,
  className,
  ...strip
}: ComponentProps<'div'> & { footer?: boolean }) {
  return (
    <div
      className={cn(
        'flex h-9 shrink-0 items-center gap-1 border-line bg-surface px-2',
        footer ? 'border-t' : 'border-b',
        className,
      )}
      {...strip}
    />
  )
}
