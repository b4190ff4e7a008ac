import type { MouseEvent, ReactNode } from 'react'
import { cn } from './cn'

export interface TreeRowButtonProps {
  label: string
  title?: string
  onPress: (event: MouseEvent) => void
  className?: string
  children: ReactNode
}

/** A small button within a row of a tree, which acts without choosing the row. The tree keeps the focus. */
export function TreeRowButton({
  label,
  title = label,
  onPress,
  className,
  children,
}: TreeRowButtonProps) {
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={label}
      title={title}
      onClick={(event) => {
        event.stopPropagation()
        onPress(event)
      }}
      className={cn('flex shrink-0 items-center', className)}
    >
      {children}
    </button>
  )
}
