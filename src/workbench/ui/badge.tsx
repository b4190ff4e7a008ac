import type { ComponentProps } from 'react'
import { cn } from './cn'

const tones = {
  neutral: 'bg-control text-fg-2',
  accent: 'bg-(--tint-accent) text-fg',
  warn: 'bg-(--tint-warning) text-fg',
  danger: 'bg-(--tint-danger) text-fg',
}

export type BadgeTone = keyof typeof tones

/** A property of a thing. The environment of a connection is a `Tag`. */
export function Badge({
  tone = 'neutral',
  className,
  ...badge
}: ComponentProps<'span'> & { tone?: BadgeTone }) {
  return (
    <span
      className={cn(
        'inline-flex h-4.5 shrink-0 items-center gap-1 rounded-xs px-1.5 text-11 font-medium whitespace-nowrap',
        'align-[1px]', // in the middle of a table's row
        tones[tone],
        className,
      )}
      {...badge}
    />
  )
}
