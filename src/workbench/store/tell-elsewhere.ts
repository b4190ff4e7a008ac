// Tells what became of a change to a user who has left the screen that would show it.

import { useUpdateToasts, type Toast } from './use-update-toasts'

const SUCCESS_SHOWN_MS = 10_000

interface Outcome extends Pick<Toast, 'title' | 'detail'> {
  readonly id?: string // takes the place of an earlier message with the same one
  readonly failed: boolean // such a message stays until the user closes it
}

export function tellElsewhere({ failed, ...outcome }: Outcome): void {
  const { push } = useUpdateToasts.getState()
  if (failed) push({ ...outcome, tone: 'warn', actions: [] })
  else push({ ...outcome, tone: 'info', actions: [] }, SUCCESS_SHOWN_MS)
}
