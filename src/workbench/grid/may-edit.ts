import { editRefusal } from '../store/edits/edit-refusal'
import { useSession } from '../store/use-session'
import { showGridLock, showGridNote } from './cells/grid-messages'
import type { GridModel } from './grid-model'
import { isWritable } from './is-writable'

/** Whether the cells may be changed. If not, a message below the rows says why. */
export function mayEdit({ writable, tab }: GridModel): boolean {
  if (writable) return true
  const session = useSession.getState()
  if (isWritable({ ...session, editMode: true }, tab)) showGridLock(tab.id)
  else showGridNote(tab.id, editRefusal(session, tab))
  return false
}
