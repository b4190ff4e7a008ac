import { redactSqlSecrets } from '../../../shared/redaction/redact-error-text'
import { CodeBlock } from '../../ui/code-block'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import type { SessionEnding } from './end-session'

export interface EndingDialogProps {
  ending: SessionEnding | null
  onClose: () => void
  onConfirm: (ending: SessionEnding) => Promise<void>
}

export function EndingDialog({ ending, onClose, onConfirm }: EndingDialogProps) {
  if (!ending) return null
  const { mode, pid, query } = ending
  const words =
    mode === 'terminate'
      ? {
          title: `Terminate session ${pid}?`,
          description:
            'pg_terminate_backend closes the connection. Any open transaction rolls back.',
          confirmLabel: 'Terminate',
        }
      : {
          title: `Cancel the query of session ${pid}?`,
          description:
            'pg_cancel_backend asks the backend to stop its current query. The connection stays open.',
          confirmLabel: 'Cancel query',
        }
  return (
    <ConfirmDialog
      open
      {...words}
      details={
        query && (
          <CodeBlock role="region" aria-label="Its statement" className="max-h-40 overflow-y-auto">
            {redactSqlSecrets(query)}
          </CodeBlock>
        )
      }
      onOpenChange={(open) => !open && onClose()}
      onConfirm={() => void onConfirm(ending)}
    />
  )
}
