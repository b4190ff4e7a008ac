// Says at the corner of the window that an outside AI client waits for the user, as long as another screen hides
// the chat with its proposal. Nobody is taken away from a form that they are filling in.

import type { Session, SessionStore } from '../session'
import { useUpdateToasts } from '../use-update-toasts'

export function pointToProposal(
  { getState, subscribe }: SessionStore,
  requestId: string,
  title: string,
): void {
  const isOutOfSight = ({ canvasMode, aiRequestId }: Session) =>
    canvasMode !== 'database' && aiRequestId === requestId
  if (!isOutOfSight(getState())) return
  const { push, dismiss } = useUpdateToasts.getState()
  const review = { label: 'Review', run: () => getState().setCanvasMode('database') }
  const isFormOpen = getState().dialogOpen // and would be emptied
  const toast = push({ tone: 'warn', title, actions: isFormOpen ? [] : [review] })
  const stop = subscribe((session) => {
    if (isOutOfSight(session)) return
    stop()
    dismiss(toast)
  })
}
