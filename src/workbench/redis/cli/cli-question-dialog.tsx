import { useState } from 'react'
import { ActionDialog } from '../dialogs/action-dialog'
import { sendCommand, type CliQuestion } from './run-line'

export interface CliQuestionDialogProps {
  tabId: string
  question: CliQuestion | null
  onClose: () => void
}

/** The reply arrives in the output, so the dialog does not wait for it. */
export function CliQuestionDialog({ tabId, question, onClose }: CliQuestionDialogProps) {
  const [asked, setAsked] = useState(question)
  if (question && question !== asked) setAsked(question) // stays in view while the dialog fades
  if (!asked) return null
  const { line, verdict, reason, typeToConfirm } = asked
  return (
    <ActionDialog
      open={question !== null}
      onOpenChange={onClose}
      title={`Run ${verdict.verb}?`}
      description={
        <>
          <span className="block max-h-60 overflow-y-auto font-mono whitespace-pre-wrap text-fg select-text">
            {line}
          </span>
          <span className="mt-2 block">{reason}</span>
        </>
      }
      confirmLabel="Run"
      destructive={verdict.access === 'write' && verdict.risk !== 'expensive'}
      typeToConfirm={typeToConfirm}
      onConfirm={async () => void sendCommand(tabId, asked)}
    />
  )
}
