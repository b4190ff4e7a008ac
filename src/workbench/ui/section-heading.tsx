import type { ReactNode } from 'react'

export function SectionHeading({ children, action }: { children: ReactNode; action?: ReactNode }) {
  return (
    <div className="flex h-7 items-center gap-2">
      <h3 className="min-w-0 flex-1 truncate font-semibold">{children}</h3>
      {action}
    </div>
  )
}
