import { shortcut } from '../../commands/shortcut'
import { useSession } from '../../store/use-session'
import { ContextMenu } from '../../ui/context-menu'
import { MenuSeparator } from '../../ui/menu'
import { MenuItem } from '../../ui/menu-item'

export interface TabMenuPlace {
  readonly tabId: string
  readonly x: number
  readonly y: number
}

export interface TabMenuProps {
  place: TabMenuPlace | null // null while closed
  onClose: () => void
  onRename: (id: string) => void
}

export function TabMenu({ place, onClose, onRename }: TabMenuProps) {
  const tab = useSession(({ tabs }) => tabs.find(({ id }) => id === place?.tabId))
  const position = useSession(({ tabs }) => tabs.findIndex(({ id }) => id === place?.tabId))
  const count = useSession(({ tabs }) => tabs.length)
  const session = useSession.getState()
  const id = place?.tabId ?? ''
  return (
    <ContextMenu at={place} onClose={onClose} label="Tab">
      {tab?.preview && <MenuItem label="Keep open" onClick={() => session.pinTab(id)} />}
      <MenuItem
        label="Rename…"
        hint="F2"
        onClick={() => requestAnimationFrame(() => onRename(id))}
      />
      {(tab?.kind === 'sql' || tab?.kind === 'table') && (
        <MenuItem label="Duplicate" onClick={() => session.duplicateTab(id)} />
      )}
      <MenuSeparator />
      <MenuItem
        label="Close"
        hint={shortcut('closeTab')}
        onClick={() => session.requestCloseTabs([id])}
      />
      <MenuItem
        label="Close others"
        disabled={count < 2}
        onClick={() => session.closeOtherTabs(id)}
      />
      <MenuItem
        label="Close to the right"
        disabled={position === count - 1}
        onClick={() => session.closeTabsToRight(id)}
      />
      <MenuItem label="Close all" onClick={() => session.closeAllTabs()} />
    </ContextMenu>
  )
}
