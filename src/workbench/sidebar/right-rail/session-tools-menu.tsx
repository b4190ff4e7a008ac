/*
 * Offers the tools of the rail in a popover menu, according to what the engine can do and what the
 * active tab is. Choosing one writes the mode to the session store, which the rail reads. The menu
 * also shows the current role and the number of policies, so these can be seen without opening a
 * panel.
 */
import { Code, Ellipsis, Shield, ShieldCheck, ShieldOff, User } from 'lucide-react'
import type { EngineCaps } from '../../../shared/engines/engine-caps'
import { plural } from '../../../shared/plural'
import type { RightPanelMode } from '../../store/session/ui'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'

/**
 * The element type includes null because the mode is null while the rail is closed, and includes()
 * accepts only values of the element type. Null is not in the list, so the button is then
 * inactive.
 */
const TOOLS: readonly (RightPanelMode | null)[] = ['query', 'role', 'rls']

/** Opens the panels with the table's SQL, the session's role and the table's row-level security. */
export function SessionToolsMenu({ caps }: { caps: EngineCaps }) {
  const mode = useSession((session) => session.rightPanelMode)
  const role = useSession((session) => session.activeRole)
  const isPooled = useSession((session) => session.pooling === 'transaction')
  const { isTable, policies } = useActiveTabSelect((tab) => ({
    isTable: tab?.kind === 'table',
    policies: tab?.kind === 'table' ? tab.rlsPolicyCount : null,
  }))
  const { setRightPanelMode } = useSession.getState()
  // The same condition as in shownPanel. If the two differed, the menu could offer a tool for
  // which the rail shows the details.
  const hasRole = caps.roles && !isPooled // a pooled session would lose the role after one transaction
  // Names for screen readers just what the menu holds. An engine with roles but without pgExtras
  // gives "Session tools — compiled SQL, role".
  const more = `${hasRole ? ', role' : ''}${caps.pgExtras ? ', row-level security' : ''}`
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton
          variant="plain"
          label={`Session tools — compiled SQL${more}`}
          active={TOOLS.includes(mode)}
        >
          <Ellipsis />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Session tools" align="end" className="w-60">
        <MenuItem
          icon={<Code />}
          label="Compiled SQL"
          checked={mode === 'query'}
          disabled={!isTable}
          onClick={() => setRightPanelMode('query')}
        />
        {hasRole && (
          <MenuItem
            icon={<User />}
            label="Session role"
            hint={role ?? 'default'}
            checked={mode === 'role'}
            onClick={() => setRightPanelMode('role')}
          />
        )}
        {caps.pgExtras && (
          <MenuItem
            icon={policies === null ? <Shield /> : policies > 0 ? <ShieldCheck /> : <ShieldOff />}
            label="Row-level security"
            hint={policies === null ? undefined : policyCount(policies)}
            checked={mode === 'rls'}
            disabled={!isTable}
            onClick={() => setRightPanelMode('rls')}
          />
        )}
      </MenuContent>
    </Popover>
  )
}

function policyCount(count: number): string {
  return `${count} ${plural(count, 'policy', 'policies')}`
}
