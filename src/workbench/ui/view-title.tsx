/*
 * Draws a heading that is truncated when room runs out, beside optional details that keep their
 * full width.
 */
import type { ReactNode } from 'react'

export function ViewTitle({ title, meta }: { title: ReactNode; meta?: ReactNode }) {
  return (
    <div className="flex min-w-0 items-baseline gap-2">
      <h2 className="truncate font-semibold">{title}</h2>
      {meta !== undefined && (
        <span className="shrink-0 text-12 text-fg-2 tabular-nums">{meta}</span>
      )}
    </div>
  )
}
