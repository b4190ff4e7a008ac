// Shows a toast when an outside AI client waits for the user while another screen hides the chat with its
// proposal. The toast does not lead away from a connection form that is being filled in.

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
  const isFormOpen = getState().dialogOpen // leaving it would empty it
  const toast = push({ tone: 'warn', title, actions: isFormOpen ? [] : [review] })
  const stop = subscribe((session) => {
    if (isOutOfSight(session)) return
    stop()
    dismiss(toast)
  })
}
