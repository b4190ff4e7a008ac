/*
 * Groups the edit lock, the connection switcher and, for engines that speak SQL, the button for a
 * new query. The lock combines the user's own switch with the connection's refusal, and shows
 * editing as on only when both allow it.
 */
import { Database, Lock, Pencil } from 'lucide-react'
import { runCommand } from '../../commands/run-command'
import { shortcut } from '../../ui/shortcut'
import { connectionEditRefusal } from '../../store/edits/edit-refusal'
import { useSession } from '../../store/use-session'
import { ToolbarButton } from '../../ui/toolbar-button'
import { ToolbarGroup } from '../../ui/toolbar-group'
import { ConnectionSwitcher } from './connection-switcher'

export function SessionCluster({ sql }: { sql: boolean }) {
  return (
    <ToolbarGroup>
      <EditModeLock />
      <ConnectionSwitcher
        trigger={
          <ToolbarButton label="Switch connection or database">
            <Database />
          </ToolbarButton>
        }
      />
      {sql && (
        <ToolbarButton
          label={`New SQL query (${shortcut('newTab')})`}
          onClick={() => runCommand('newTab')}
        >
          SQL
        </ToolbarButton>
      )}
    </ToolbarGroup>
  )
}

function EditModeLock() {
  const editMode = useSession((session) => session.editMode)
  // Holds the reason why this connection cannot be edited, or undefined when it can. A reason
  // replaces the label and disables the button.
  const refusal = useSession(connectionEditRefusal)
  const toggleEditMode = useSession((session) => session.toggleEditMode)
  // With `editMode` on and a refusal present, this is false: the button shows the lock, not the
  // pencil.
  const isEditing = editMode && refusal === undefined
  const label = isEditing
    ? 'Edit mode — writes enabled. Click to lock.'
    : 'Editing is locked. Click to allow edits.'
  return (
    <ToolbarButton
      label={refusal ?? label}
      disabled={refusal !== undefined}
      active={isEditing}
      tone={isEditing ? 'accent' : 'default'}
      onClick={toggleEditMode}
    >
      {isEditing ? <Pencil /> : <Lock />}
    </ToolbarButton>
  )
}
