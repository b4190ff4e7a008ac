import { CircleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from './button'
import { CodeBlock } from './code-block'
import {
  copyCrashReport,
  failureReason,
  FailureCatcher,
  type DrawingFailure,
} from './failure-catcher'

export interface PanelBoundaryProps {
  name: string // "The details", as the sentence of the failure begins
  children: ReactNode
  resetKey?: unknown // what the panel shows: when it changes, the panel is drawn again
  onClose?: () => void
}

interface BrokenProps extends Omit<PanelBoundaryProps, 'children' | 'resetKey'> {
  failure: DrawingFailure
  onRetry: () => void
}

/** When the panel fails to draw, it alone says so, and the rest of the window goes on. */
export function PanelBoundary({ children, resetKey, ...panel }: PanelBoundaryProps) {
  return (
    <FailureCatcher
      resetKey={resetKey}
      fallback={(failure, onRetry) => (
        <BrokenPanel failure={failure} onRetry={onRetry} {...panel} />
      )}
    >
      {children}
    </FailureCatcher>
  )
}

function BrokenPanel({ name, failure, onRetry, onClose }: BrokenProps) {
  return (
    <section
      aria-label={name}
      className="flex min-h-0 min-w-0 flex-1 flex-col items-start gap-2.5 overflow-auto p-4 text-13 text-fg select-text"
    >
      <div role="alert" className="flex flex-col gap-1">
        <h2 className="flex items-start gap-1.5 font-semibold">
          <CircleAlert className="mt-0.5 shrink-0 text-danger-text" />
          {name} could not be drawn.
        </h2>
        <p className="text-fg-2">The rest of the window goes on, and nothing is lost.</p>
      </div>
      <CodeBlock className="max-w-full">{failureReason(failure)}</CodeBlock>
      <div className="flex flex-wrap gap-2">
        <Button type="button" size="sm" onClick={onRetry}>
          Try again
        </Button>
        {onClose && (
          <Button type="button" size="sm" variant="ghost" onClick={onClose}>
            Close
          </Button>
        )}
        <Button type="button" size="sm" variant="ghost" onClick={() => copyCrashReport(failure)}>
          Copy report
        </Button>
      </div>
    </section>
  )
}

/** Like `PanelBoundary`, for a bar of one line. */
export function StripBoundary({ name, children, resetKey }: Omit<PanelBoundaryProps, 'onClose'>) {
  return (
    <FailureCatcher
      resetKey={resetKey}
      fallback={(failure, onRetry) => (
        <div className="flex min-h-9 min-w-0 shrink-0 flex-wrap items-center gap-2 px-2 text-12">
          <CircleAlert className="shrink-0 text-danger-text" />
          <span role="alert" title={failureReason(failure)} className="min-w-0 truncate">
            {name} could not be drawn.
          </span>
          <Button type="button" size="xs" onClick={onRetry}>
            Try again
          </Button>
        </div>
      )}
    >
      {children}
    </FailureCatcher>
  )
}

/** Shows nothing in place of a small thing that fails to draw, such as a tooltip, until it is drawn the next time. */
export function QuietBoundary({
  children,
  resetKey,
}: Pick<PanelBoundaryProps, 'children' | 'resetKey'>) {
  return (
    <FailureCatcher resetKey={resetKey} fallback={() => null}>
      {children}
    </FailureCatcher>
  )
}
