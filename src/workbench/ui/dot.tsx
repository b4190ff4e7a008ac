import type { ComponentProps } from 'react'
import { cn } from './cn'

const tones = {
  neutral: 'bg-fg-3',
  accent: 'bg-accent',
  success: 'bg-success',
  warning: 'bg-warning',
  danger: 'bg-danger',
  dev: 'bg-dev',
}

export type DotTone = keyof typeof tones

/** A live state, always beside the word for it; alone, it needs a `title`. */
export function Dot({
  tone = 'neutral',
  className,
  ...dot
}: ComponentProps<'span'> & { tone?: DotTone }) {
  return (
    <span
      className={cn('inline-block size-2 shrink-0 rounded-pill', tones[tone], className)}
      {...dot}
    />
  )
}
