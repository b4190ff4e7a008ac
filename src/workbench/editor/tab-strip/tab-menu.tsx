/*
 * Shows the context menu of a tab at the point where it was opened. The parent holds that place
 * and the strip's ids. From these the menu works out which tabs each closing command takes, and
 * passes them to the session store in one request. Pane commands go to the pane store instead, and
 * renaming goes back to the parent, which owns that state.
 */
import { engineCaps } from '../../../shared/engines/engine-caps'
import { shortcut } from '../../ui/shortcut'
import { isSplit, paneOf } from '../../store/tabs/pane-layout'
import { usePanes } from '../../store/panes/use-panes'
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
  ids: readonly string[] // the tabs of its strip that may be closed
  onClose: () => void
  onRename: (id: string) => void
}

export function TabMenu({ place, ids, onClose, onRename }: TabMenuProps) {
  // Undefined while the menu is closed or once the tab has gone; the entries that depend on its
  // kind or preview state are then left out.
  const tab = useSession(({ tabs }) => tabs.find(({ id }) => id === place?.tabId))
  const session = useSession.getState()
  const id = place?.tabId ?? ''
  const others = ids.filter((other) => other !== id)
  // With the ids a, b, c and the menu on b, the index is 1 and `slice(2)` leaves c. On c nothing
  // is left, and the entry is disabled.
  const toTheRight = ids.slice(ids.indexOf(id) + 1)
  // Rename waits for the next frame, so the click that chose it has been handled before the title
  // becomes a field.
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
      <PaneItems id={id} isAlone={others.length === 0} />
      <MenuSeparator />
      <MenuItem
        label="Close"
        hint={shortcut('closeTab')}
        onClick={() => session.requestCloseTabs([id])}
      />
      <MenuItem
        label="Close others"
        disabled={others.length === 0}
        onClick={() => session.requestCloseTabs(others)}
      />
      <MenuItem
        label="Close to the right"
        disabled={toTheRight.length === 0}
        onClick={() => session.requestCloseTabs(toTheRight)}
      />
      <MenuItem label="Close all" onClick={() => session.requestCloseTabs(ids)} />
    </ContextMenu>
  )
}

/** Only SQL engines show two panes. */
function PaneItems({ id, isAlone }: { id: string; isAlone: boolean }) {
  const split = usePanes(isSplit)
  // Decides both the label of the move entry and the pane it moves to, so the two always agree.
  const isOnTheRight = usePanes((panes) => paneOf(panes, id) === 'secondary')
  const speaksSql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  const { splitRight, moveTab, closePane } = usePanes.getState()
  // Stands after the hooks, which must run at each render even for an engine without SQL.
  if (!speaksSql) return null
  // The only tab of the left pane cannot be moved to the right, while the only one on the right
  // may go left.
  return (
    <>
      <MenuSeparator />
      {!split && <MenuItem label="Split right" onClick={() => splitRight(id)} />}
      {split && (
        <>
          <MenuItem
            label={isOnTheRight ? 'Move to the left pane' : 'Move to the right pane'}
            disabled={isAlone && !isOnTheRight}
            onClick={() => moveTab(id, isOnTheRight ? 'primary' : 'secondary')}
          />
          <MenuItem label="Close split pane" onClick={closePane} />
        </>
      )}
    </>
  )
}
