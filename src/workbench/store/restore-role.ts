// Gives the session the role that the page names, after the server has forgotten it.

import { ipc } from '../ipc'
import { errorText } from './error-text'
import type { SessionGet, SessionSet } from './session'

/** The statement that gives a PostgreSQL session a role; null is the one it logged in with. */
export function setRoleSql(role: string | null): string {
  return role === null ? 'RESET ROLE' : `SET ROLE "${role.replaceAll('"', '""')}"`
}

/** `occasion` begins the sentence that the user reads when it fails. */
export async function restoreRole(
  set: SessionSet,
  get: SessionGet,
  occasion: string,
): Promise<void> {
  const { activeConfig, activeRole: role } = get()
  const isCurrent = () => get().activeConfig === activeConfig && get().activeRole === role
  try {
    await ipc.query.run(setRoleSql(role), undefined, { internal: true })
    if (isCurrent()) set({ roleError: null })
  } catch (error) {
    if (!isCurrent()) return
    const roleError = `${occasion} as the login role — SET ROLE ${role} could not be restored: ${errorText(error)}`
    set({ activeRole: null, roleError })
  }
}
