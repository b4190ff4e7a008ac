import { useWorkbench, type SidebarMode } from '../store/use-workbench'
import { Segmented } from '../ui/segmented'
import { sidebarSlots } from './sidebar-slots'

/** What the sidebar lists of a SQL connection. */
export function SidebarModeSwitch() {
  const mode = useWorkbench((view) => view.sidebarMode)
  const setMode = useWorkbench((view) => view.setSidebarMode)
  const options = offeredModes()
  if (options.length < 2) return null
  return (
    <div className="flex h-9 shrink-0 items-center px-2">
      <Segmented<SidebarMode>
        stretch
        className="w-full"
        ariaLabel="Sidebar mode"
        options={options}
        value={mode}
        onChange={setMode}
      />
    </div>
  )
}

const MODES = [
  { value: 'items', label: 'Items' },
  { value: 'queries', label: 'Queries' },
  { value: 'history', label: 'History' },
] as const

function offeredModes() {
  const panels = {
    items: true,
    queries: sidebarSlots.QueriesPanel,
    history: sidebarSlots.HistoryPanel,
  }
  return MODES.filter(({ value }) => panels[value])
}
