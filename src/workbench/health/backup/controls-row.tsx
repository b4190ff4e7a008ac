import type { ReactNode, Ref } from 'react'
import { Hint } from '../../ui/hint'

/** A row of a form that holds any number of controls, each with a name of its own. */
export function ControlsRow({
  label,
  hint,
  ref,
  children,
}: {
  label: string
  hint?: ReactNode
  ref?: Ref<HTMLDivElement>
  children: ReactNode
}) {
  return (
    <div ref={ref} className="flex min-w-0 scroll-mb-4 gap-3">
      <span className="flex h-6.5 w-31 shrink-0 items-center justify-end text-fg-2">{label}</span>
      <div className="flex min-h-6.5 min-w-0 flex-1 flex-col justify-center gap-1.5">
        {children}
        {hint && <Hint>{hint}</Hint>}
      </div>
    </div>
  )
}

/** Choices one below the other, the first on the line of the row's label. */
export function Choices({ children }: { children: ReactNode }) {
  return <div className="flex flex-col items-start gap-1.5 pt-0.75">{children}</div>
}
