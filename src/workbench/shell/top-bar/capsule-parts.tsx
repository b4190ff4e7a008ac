// What the path in the status capsule is made of. The path measures whatever is marked `data-measured`.

import { ChevronsUpDown } from 'lucide-react'
import type { ComponentProps } from 'react'
import { cn } from '../../ui/cn'

/** A segment of the path. It is cut with an ellipsis when there is no room. */
export function Seg({ className, ...text }: ComponentProps<'span'>) {
  return <span data-measured="" className={cn('min-w-0 truncate', className)} {...text} />
}

/** The separator before a segment. It gives way to the chevron of a button before it. */
export function Sep({ className, children = ':' }: ComponentProps<'span'>) {
  return (
    <span
      aria-hidden
      className={cn(
        'shrink-0 px-1.75 opacity-45 [button:is(:hover,:focus-visible,[data-state=open])+&]:invisible',
        className,
      )}
    >
      {children}
    </span>
  )
}

export function CapsuleButton({ className, children, ...button }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={cn(
        'group relative flex min-w-0 rounded-xs outline-none focus-visible:shadow-focus',
        className,
      )}
      {...button}
    >
      <Seg>{children}</Seg>
      <ChevronsUpDown className="absolute top-1 left-full ml-1 size-2.5 opacity-0 group-hover:opacity-70 group-focus-visible:opacity-70 group-data-[state=open]:opacity-70" />
    </button>
  )
}
