import type { MouseEvent, ReactNode } from 'react'
import { cn } from './cn'

export interface TreeRowButtonProps {
  label: string
  title?: string
  onPress: (event: MouseEvent) => void
  className?: string
  children: ReactNode
}

/** Does its own thing within a row of a tree, without doing the row's. The tree keeps the keyboard. */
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
