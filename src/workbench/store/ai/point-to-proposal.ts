// Shows a toast when an outside AI client waits for the user while the chat with its proposal is out of sight. The chat
// doesn't come up by itself: the user may be typing where it would be. Nor does the toast lead away from a connection
// form that is being filled in.

import type { Session, SessionStore } from '../session/session'
import { useUpdateToasts } from '../use-update-toasts'

export function pointToProposal(
  { getState, subscribe }: SessionStore,
  requestId: string,
  title: string,
): void {
  const isOutOfSight = ({ canvasMode, rightPanelMode, aiRequestId }: Session) =>
    aiRequestId === requestId && (canvasMode !== 'database' || rightPanelMode !== 'ai')
  if (!isOutOfSight(getState())) return
  const { push, dismiss } = useUpdateToasts.getState()
  const review = {
    label: 'Review',
    run() {
      getState().setCanvasMode('database')
      getState().setRightPanelMode('ai')
    },
  }
  const isFormOpen = getState().dialogOpen // leaving it would empty it
  const toast = push({ tone: 'warn', title, actions: isFormOpen ? [] : [review] })
  const stop = subscribe((session) => {
    if (isOutOfSight(session)) return
    stop()
    dismiss(toast)
  })
}
