import type { ReactNode } from 'react'
import { cn } from './cn'

export interface EmptyStateProps {
  title: ReactNode
  hint?: ReactNode // what to do about it
  action?: ReactNode // one button at most
  className?: string
}

export function EmptyState({ title, hint, action, className }: EmptyStateProps) {
  return (
    <div
      className={cn(
        'flex min-h-40 flex-1 flex-col items-center justify-center gap-1.5 p-4 text-center low:min-h-0',
        className,
      )}
    >
      <p className="text-15 font-medium text-fg-2">{title}</p>
      {hint !== undefined && <p className="max-w-70 text-12 text-balance text-fg-2">{hint}</p>}
      {action !== undefined && <div className="mt-1.5">{action}</div>}
    </div>
  )
}
