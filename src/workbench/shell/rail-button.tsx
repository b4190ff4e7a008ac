import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../ui/cn'

export interface RailButtonProps extends ComponentProps<'button'> {
  icon: ReactNode
  label: string
  title: string // its name and its tooltip
}

/** A tile at the left edge: an icon above one word. */
export function RailButton({ icon, label, title, className, ...button }: RailButtonProps) {
  return (
    <button
      type="button"
      title={title}
      aria-label={title}
      className={cn(
        'flex h-12 flex-col items-center justify-center gap-0.75 rounded-md text-fg-2 outline-none focus-visible:shadow-focus',
        'not-disabled:hover:bg-hover aria-[current]:bg-selection aria-[current]:text-fg',
        "[&_svg:not([class*='size-'])]:size-4.5",
        className,
      )}
      {...button}
    >
      {icon}
      <span className="max-w-13 truncate text-10 leading-3 font-medium">{label}</span>
    </button>
  )
}
