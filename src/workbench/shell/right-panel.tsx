import type { ReactNode } from 'react'

/** The right rail, with the line that parts it from the canvas. A narrow window has no room for it. */
export function RightPanel({ width, children }: { width: number; children: ReactNode }) {
  return (
    <aside
      style={{ width }}
      className="flex shrink-0 flex-col border-t border-l border-line bg-surface max-[1199px]:hidden"
    >
      {children}
    </aside>
  )
}
