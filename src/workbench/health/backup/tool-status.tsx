import { Badge } from '../../ui/badge'
import { cn } from '../../ui/cn'
import { Hint } from '../../ui/hint'
import type { ToolCheck } from './tool-check'

/** Shows which program will do the work, or what is wrong with it. */
export function ToolStatus({ isLoading, info, version: { level, message } }: ToolCheck) {
  if (isLoading) return <span className="text-fg-2">Looking for PostgreSQL client tools…</span>
  if (!info?.path) {
    return (
      <p role="alert" className="text-danger-text">
        Not found on PATH. Install the PostgreSQL client tools, or set their folder in Settings →
        Advanced.
      </p>
    )
  }
  return (
    <>
      <span className="flex min-h-6.5 items-center gap-2">
        <span title={info.path} className="truncate font-mono">
          {info.version ?? info.path}
        </span>
        {level !== 'ok' && (
          <Badge tone={level === 'error' ? 'danger' : 'warn'}>Version mismatch</Badge>
        )}
      </span>
      {message !== null && (
        <Hint role="alert" className={cn(level === 'error' && 'text-danger-text')}>
          {message}
        </Hint>
      )}
    </>
  )
}
