import type { ReactNode } from 'react'
import { Button } from './button'
import { CodeBlock } from './code-block'
import { Dialog, DialogContent, DialogFooter, DialogTitle } from './dialog'
import { copyCrashReport, FailureCatcher, failureReason } from './failure-catcher'

/** Shows a failure in place of a dialog that cannot draw even its frame. `onClose` cancels the dialog. */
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
