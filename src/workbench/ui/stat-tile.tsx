import type { ReactNode } from 'react'

/** One figure. Tiles stand side by side in a grid of columns at least 140 px wide. */
export function StatTile({
  label,
  value,
  hint,
}: {
  label: ReactNode
  value: ReactNode
  hint?: ReactNode
}) {
  return (
    <div className="min-w-0 rounded-md bg-control px-3 pt-2 pb-2.25">
      <div className="truncate text-12 text-fg-2">{label}</div>
      <div className="mt-0.5 mb-px truncate font-mono text-15 font-semibold tabular-nums">
        {value}
      </div>
      {hint !== undefined && <div className="truncate text-12 text-fg-2">{hint}</div>}
    </div>
  )
}
