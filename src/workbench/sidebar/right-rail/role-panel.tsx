/*
 * Lists the roles of the connection and switches the session to the one that is clicked. Roles,
 * active role and error live in the session store, and only the filter text is local. The list is
 * loaded again when the panel mounts, and a click calls setActiveRole, after which the check mark
 * follows the store.
 */
import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { Notice } from '../../ui/notice'
import { SidebarSearch } from '../../ui/sidebar-search'
import { PanelFooter, PanelHeader } from './panel-frame'

/** Chooses the role with which the session reads and writes. */
export function RolePanel() {
  // Null stands for the default role, shown as "SET ROLE default" in the head and as the checked
  // first row.
  const active = useSession((session) => session.activeRole)
  const roles = useSession((session) => session.availableRoles)
  const error = useSession((session) => session.roleError)
  const shownError = useShownError()
  const setRole = useSession((session) => session.setActiveRole)
  const [typed, setTyped] = useState('')
  // Ignores case and outer spaces: " Admin " finds "app_admin". An empty filter matches every
  // role, since each string includes the empty one.
  const found = roles.filter((role) => role.toLowerCase().includes(typed.trim().toLowerCase()))
  // A role may have been made since the connection was opened.
  useEffect(() => void useSession.getState().loadAvailableRoles(), [])
  // The default row stands outside the filtered list, so the way back stays visible whatever is
  // typed. "no matches" needs loaded roles, so an empty list shows just "no roles loaded".
  return (
    <>
      <PanelHeader title="Session role" hint={`SET ROLE ${active ?? 'default'}`} />
      <div className="flex flex-col gap-2 p-2">
        <SidebarSearch
          value={typed}
          onChange={setTyped}
          placeholder="Filter roles…"
          ariaLabel="Filter roles"
        />
        {error !== null && <Notice tone="danger">{shownError(error)}</Notice>}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        <RoleRow
          label="default"
          note="reset"
          active={active === null}
          onClick={() => void setRole(null)}
        />
        {roles.length > 0 && found.length === 0 && <Remark>no matches</Remark>}
        {found.map((role) => (
          <RoleRow
            key={role}
            label={role}
            active={role === active}
            onClick={() => void setRole(role)}
          />
        ))}
        {roles.length === 0 && <Remark>no roles loaded</Remark>}
      </div>
      <PanelFooter>Affects every query on this connection until you reset to default.</PanelFooter>
    </>
  )
}

/**
 * The check mark of an inactive row is made invisible rather than left out, so it keeps its space
 * and the names line up. Screen readers get the same state from aria-pressed.
 */
function RoleRow({
  label,
  note,
  active,
  onClick,
}: {
  label: string
  /**
   * Left undefined for ordinary roles. The default row uses it to say that it resets.
   */
  note?: string
  active: boolean
  onClick: () => void
}) {
  return (
    <button
      type="button"
      aria-pressed={active}
      onClick={onClick}
      className="flex h-6 w-full items-center gap-1.5 rounded-xs px-1.5 text-left outline-none hover:bg-hover focus-visible:shadow-focus"
    >
      <Check className={cn('text-accent-text', !active && 'invisible')} />
      <span className="min-w-0 flex-1 truncate font-mono text-12">{label}</span>
      {note !== undefined && <span className="text-12 text-fg-3">{note}</span>}
    </button>
  )
}

/**
 * Stands in the list where rows would be, but is plain text and cannot be clicked.
 */
function Remark({ children }: { children: string }) {
  return <p className="px-1.5 py-1 pl-6.5 text-12 text-fg-2">{children}</p>
}
