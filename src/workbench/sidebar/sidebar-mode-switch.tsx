import { useWorkbench, type SidebarMode } from '../store/use-workbench'
import { Segmented } from '../ui/segmented'

/** What the sidebar lists of a SQL connection. */
export function SidebarModeSwitch() {
  const mode = useWorkbench((view) => view.sidebarMode)
  const setMode = useWorkbench((view) => view.setSidebarMode)
  return (
    <div className="flex h-9 shrink-0 items-center px-2">
      <Segmented<SidebarMode>
        stretch
        className="w-full"
        ariaLabel="Sidebar mode"
        options={MODES}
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
