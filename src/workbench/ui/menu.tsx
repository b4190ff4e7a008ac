import type { ComponentProps } from 'react'
import { cn } from './cn'

/** Holds the `MenuItem`s of one thing; it usually stands in a popover. Name it with `aria-label`. */
export function Menu({ className, ...menu }: ComponentProps<'div'>) {
  return <div role="menu" className={cn('min-w-40 p-1', className)} {...menu} />
}

export function MenuSeparator() {
  return <div role="separator" className="mx-2 my-1 h-px bg-line" />
}

/** A heading over the rows that follow. */
export function MenuLabel({ className, ...label }: ComponentProps<'div'>) {
  return <div className={cn('pt-1 pr-2 pb-0.5 pl-6.5 text-11 text-fg-2', className)} {...label} />
}
