import { useSession } from '../store/use-session'
import { activeIn, type Pane } from '../store/tabs/pane-layout'
import { PaneSlot } from './pane-slot'
import { usePanes } from '../store/tabs/use-panes'

/** Two panes side by side. */
export function SplitCanvas() {
  const layout = usePanes()
  // One text, so that typing in a tab does not draw the panes.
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
