import { useSession } from '../store/use-session'
import { showGridLock } from './cells/grid-messages'
import type { GridModel } from './grid-model'
import { isWritable } from './is-writable'

/** Whether the cells may be changed. If only the lock prevents it, a message below the rows says so. */
export function mayEdit({ writable, tab }: GridModel): boolean {
  const session = useSession.getState()
  const isLocked = !writable && !session.editMode
  if (isLocked && isWritable({ ...session, editMode: true }, tab)) showGridLock(tab.id)
  return writable
}
