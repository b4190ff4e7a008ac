/*
 * Replaces the workbench with a crash screen when drawing it throws. FailureCatcher wraps the
 * children and hands the failure and a retry function to CrashScreen, which shows the reason and
 * the stack and offers three ways on: copy a report, retry, or reload the page. Retrying keeps the
 * page and its session store, whereas reloading starts both afresh.
 */
import { RotateCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { readableText } from '../base/readable-text'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { CodeBlock } from '../ui/code-block'
import {
  copyCrashReport,
  describeFailure,
  FailureCatcher,
  failureReason,
  type DrawingFailure,
} from '../ui/failure-catcher'
import { Notice } from '../ui/notice'

/** Shows the crash screen in place of a workbench that failed to draw as a whole. */
export function ErrorBoundary({ children }: { children: ReactNode }) {
  // The fallback is a function, so the crash screen is built only once there is a failure to show.
  return (
    <FailureCatcher
      fallback={(failure, retry) => <CrashScreen failure={failure} onRetry={retry} />}
    >
      {children}
    </FailureCatcher>
  )
}

/**
 * Reads the transaction state straight from the store, without subscribing: the note reflects the
 * moment of drawing and does not follow later changes.
 */
function CrashScreen({ failure, onRetry }: { failure: DrawingFailure; onRetry: () => void }) {
  // A failure may come without a stack, for which the details below show a placeholder.
  const { stack } = describeFailure(failure)
  return (
    <div className="fixed inset-0 z-200 flex overflow-y-auto bg-background p-8 text-fg">
      <div className="m-auto flex w-full max-w-143 flex-col gap-4">
        <div role="alert">
          <h1 className="text-20 font-semibold">Something broke.</h1>
          <p className="mt-1 text-fg-2">
            Ketrel hit an unhandled error. Nothing is lost — your saved connections and query
            history are on disk.
          </p>
          {useSession.getState().txnState !== 'none' && (
            <p className="mt-1 text-fg-2">
              A transaction is open. Reload rolls it back, Try again keeps it.
            </p>
          )}
        </div>
        <Notice tone="danger">
          <span className="font-mono">{failureReason(failure)}</span>
        </Notice>
        <details>
          <summary className="w-fit rounded-xs text-fg-2 outline-none hover:text-fg focus-visible:shadow-focus">
            Stack trace
          </summary>
          <CodeBlock className="mt-2 max-h-75 overflow-auto">
            {readableText(stack ?? '(no stack)')}
          </CodeBlock>
        </details>
        <div className="flex justify-end gap-2">
          <Button
            type="button"
            variant="ghost"
            className="mr-auto"
            onClick={() => copyCrashReport(failure)}
          >
            Copy report
          </Button>
          <Button type="button" onClick={onRetry}>
            Try again
          </Button>
          <Button type="button" variant="primary" onClick={() => location.reload()}>
            <RotateCw /> Reload
          </Button>
        </div>
      </div>
    </div>
  )
}
