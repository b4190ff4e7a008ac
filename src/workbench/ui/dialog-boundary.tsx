import type { ReactNode } from 'react'
import { Button } from './button'
import { CodeBlock } from './code-block'
import { Dialog, DialogContent, DialogFooter, DialogTitle } from './dialog'
import { copyCrashReport, FailureCatcher, failureReason } from './failure-catcher'

/** Stands in for a dialog that fails before it has a frame. `onClose` is its cancel. */
export function DialogBoundary({
  children,
  onClose,
}: {
  children: ReactNode
  onClose: () => void
}) {
  return (
    <FailureCatcher
      fallback={(failure, onRetry) => {
        const close = () => {
          onClose()
          onRetry()
        }
        return (
          <Dialog open onOpenChange={close}>
            <DialogContent aria-describedby={undefined}>
              <DialogTitle>This dialog could not be drawn</DialogTitle>
              <CodeBlock>{failureReason(failure)}</CodeBlock>
              <DialogFooter>
                <Button type="button" onClick={() => copyCrashReport(failure)}>
                  Copy report
                </Button>
                <Button type="button" onClick={onRetry}>
                  Try again
                </Button>
                <Button type="button" variant="primary" onClick={close}>
                  Close
                </Button>
              </DialogFooter>
            </DialogContent>
          </Dialog>
        )
      }}
    >
      {children}
    </FailureCatcher>
  )
}
