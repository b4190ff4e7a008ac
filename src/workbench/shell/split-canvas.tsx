import { useSession } from '../store/use-session'
import { activeIn, type Pane } from '../store/tabs/pane-layout'
import { PaneSlot } from './pane-slot'
import { usePanes } from '../store/panes/use-panes'

export function SplitCanvas() {
  const layout = usePanes()
  // Joined into one text, which typing in a tab does not change, so that the panes are not rendered again.
  const ids = useSession(({ tabs }) => tabs.map(({ id }) => id).join('\n')).split('\n')
  const slot = (pane: Pane) => (
    <PaneSlot pane={pane} tabId={activeIn(layout, ids, pane)} focused={layout.focus === pane} />
  )
  return (
    <div className="flex min-h-0 flex-1">
      {slot('primary')}
      {slot('secondary')}
    </div>
  )
}
