// Asks before a step that would lose what was typed or staged.

import { useState, type ReactNode } from 'react'
import { ConfirmDialog } from './confirm-dialog'

/**
 * `work` is what would be lost, such as "3 staged statements"; false while there is nothing. Returns a
 * function that takes a step, at once or after asking, and the question to draw within the dialog.
 */
export function useDiscardQuestion(
  work: string | false,
): [askFirst: (step: () => void) => void, question: ReactNode] {
  const [isAsking, setAsking] = useState(false)
  const [asked, setAsked] = useState({ work, step: () => {} }) // stays in view while the question fades

  function askFirst(step: () => void) {
    if (work === false) return step()
    setAsked({ work, step })
    setAsking(true)
  }

  return [
    askFirst,
    <ConfirmDialog
      key="discard"
      open={isAsking}
      onOpenChange={setAsking}
      title={`Discard ${asked.work}?`}
      cancelLabel="Keep editing"
      confirmLabel="Discard"
      onConfirm={asked.step}
    />,
  ]
}
