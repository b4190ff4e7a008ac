import type { ComponentProps } from 'react'
import { cn } from '../../ui/cn'

/** A text that is edited in its cell of a table. The cell draws the lines. */
export function CellInput({ className, ...input }: ComponentProps<'input'>) {
  return (
    <input
      type="text"
      spellCheck={false}
      autoComplete="off"
      className={cn(
        'block h-6 w-full min-w-0 rounded-xs px-2 font-mono text-13 text-ellipsis text-fg outline-none placeholder:text-fg-3',
        'focus:shadow-focus disabled:opacity-40 aria-invalid:inset-ring aria-invalid:inset-ring-danger',
        className,
      )}
      {...input}
    />
  )
}
