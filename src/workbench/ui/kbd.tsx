import type { ComponentProps } from 'react'
import { cn } from './cn'

/** A key cap. Inside a button, clear its fill with `bg-transparent`. */
export function Kbd({ className, ...cap }: ComponentProps<'kbd'>) {
  return (
    <kbd
      className={cn(
        'inline-flex h-4.5 min-w-4.5 shrink-0 items-center justify-center rounded-xs bg-control px-1.25 font-sans text-11 text-fg-2',
        className,
      )}
      {...cap}
    />
  )
}
