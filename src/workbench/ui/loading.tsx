import type { ReactNode } from 'react'
import { cn } from './cn'
import { Spinner } from './spinner'

/** What is under way in a view that has nothing to show yet: "Running query…". */
export function Loading({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <div
      role="status"
      className={cn(
        'flex min-h-40 flex-1 flex-col items-center justify-center gap-2 p-4 text-center text-fg-2',
        className,
      )}
    >
      <Spinner />
      {children}
    </div>
  )
}
