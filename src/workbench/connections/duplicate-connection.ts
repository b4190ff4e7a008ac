/*
 * Copies a saved connection through the session store and turns a rejection into a warning toast,
 * so a caller can drop the returned promise with `void` without leaving an unhandled rejection.
 */
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { errorText } from '../../shared/errors/error-text'
import { useSession } from '../store/use-session'
import { useUpdateToasts } from '../store/use-update-toasts'

/** Duplicates a saved connection, or shows a message when that fails. */
export async function duplicateConnection({
  id,
  name,
}: Pick<ConnectionConfig, 'id' | 'name'>): Promise<void> {
  try {
    await useSession.getState().duplicateSaved(id)
  } catch (error) {
    useUpdateToasts.getState().push({
      tone: 'warn',
      title: `${name} was not duplicated`,
      detail: errorText(error),
      actions: [],
    })
  }
}
