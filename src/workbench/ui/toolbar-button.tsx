import type { ComponentProps } from 'react'
import { cn } from './cn'

const tones = {
  default: 'text-fg-2 not-disabled:hover:text-fg',
  accent: 'text-accent-text',
  danger: 'text-danger-text',
}

export interface ToolbarButtonProps extends ComponentProps<'button'> {
  label: string // its name, and its tooltip unless `title` is given
  active?: boolean
  tone?: keyof typeof tones
}

/** A button of the top bar; it stands in a `ToolbarGroup`. */
export function ToolbarButton({
  label,
  active = false,
  tone = 'default',
  title = label,
  className,
  ...button
}: ToolbarButtonProps) {
  return (
    <button
      type="button"
      aria-label={label}
      aria-pressed={active || undefined}
      title={title}
      className={cn(
        'inline-flex h-7 min-w-7.5 shrink-0 items-center justify-center gap-1 rounded-pill px-1.75 text-13 font-medium',
        'transition-colors duration-(--dur-fast) outline-none focus-visible:shadow-focus',
        'disabled:cursor-not-allowed disabled:opacity-40',
        "[&_svg]:pointer-events-none [&_svg:not([class*='size-'])]:size-4",
        'not-disabled:hover:bg-control not-disabled:data-[state=open]:bg-control',
        tones[tone],
        active && 'bg-control',
        active && tone === 'default' && 'text-fg',
        className,
      )}
      {...button}
    />
  )
}
