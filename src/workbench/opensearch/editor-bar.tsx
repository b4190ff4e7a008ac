import { SlidersHorizontal } from 'lucide-react'
import type { ReactNode } from 'react'
import { Strip } from '../ui/strip'

/** The strip under an editor: what it is about, and the buttons that run it. */
export function EditorBar({ hint, right }: { hint: string; right: ReactNode }) {
  return (
    <Strip
      // In a narrow window the hint gives way; where not even the buttons fit, a second line begins.
      className="@container/bar h-auto min-h-9 flex-wrap justify-end border-t py-1"
    >
      <SlidersHorizontal className="shrink-0 text-fg-3 @max-[420px]/bar:hidden" />
      <span title={hint} className="w-0 grow truncate font-mono text-11 text-fg-2">
        {hint}
      </span>
      {right}
    </Strip>
  )
}
