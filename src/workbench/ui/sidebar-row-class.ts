import { cn } from './cn'

/** The look of a row in a sidebar list. */
export function sidebarRowClass(active: boolean): string {
  return cn(
    'flex h-6 w-full min-w-0 items-center gap-1.5 rounded-sm pr-2 pl-1.5 text-left text-13',
    'outline-none focus-visible:shadow-focus aria-disabled:opacity-40 [&>svg]:text-fg-3',
    active ? 'bg-selection font-medium [&>svg]:text-fg' : 'hover:bg-hover',
  )
}
