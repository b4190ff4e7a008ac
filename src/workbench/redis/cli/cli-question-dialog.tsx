import { useState } from 'react'
import { setTypedText } from '../../store/redis/typed-text'
import { ActionDialog } from '../dialogs/action-dialog'
import { sendCommands, type CliQuestion } from './run-lines'

export interface CliQuestionDialogProps {
  tabId: string
  question: CliQuestion | null
  onClose: () => void
}

/** Asks before commands are sent. It does not wait for the reply, which arrives in the output. */
export function CliQuestionDialog({ tabId, question, onClose }: CliQuestionDialogProps) {
  const [asked, setAsked] = useState(question)
  if (question && question !== asked) setAsked(question) // stays in view while the dialog fades
  if (!asked) return null
  const { commands, title, reason, isDestructive, typeToConfirm } = asked
  return (
    <ActionDialog
      open={question !== null}
      onOpenChange={onClose}
      title={title}
      description={
        <>
          <span className="block max-h-60 overflow-y-auto font-mono whitespace-pre-wrap text-fg select-text">
            {commands.map(({ line }) => line).join('\n')}
          </span>
          <span className="mt-2 block">{reason}</span>
        </>
      }
      confirmLabel="Run"
      destructive={isDestructive}
      typeToConfirm={typeToConfirm}
      onConfirm={async () => {
        setTypedText(tabId, '') // kept until now, so that it can still be changed
        void sendCommands(tabId, commands)
      }}
    />
  )
}
