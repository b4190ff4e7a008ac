import { useUpdateToasts } from '../use-update-toasts'

const TOAST_MS = 6_000

/**
 * Says that a run was not begun because another one is under way. It isn't queued: an impatient second key on a slow
 * INSERT would write twice.
 */
export function tellStillRunning(running: string): void {
  const title = `Not run: ${running} is still running`
  useUpdateToasts
    .getState()
    .push({ id: 'still-running', tone: 'warn', title, actions: [] }, TOAST_MS)
}
