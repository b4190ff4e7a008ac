import type { ReactNode } from 'react'
import { cn } from '../ui/cn'
import { PanelBoundary } from '../ui/panel-boundary'

/** The left sidebar. Its content keeps its width while the panel opens and closes, and so never reflows. */
export function SidebarPanel({
  width,
  collapsed,
  children,
}: {
  width: number
  collapsed: boolean
  children: ReactNode
}) {
  return (
    <aside
      tabIndex={-1}
      data-panel=""
      aria-hidden={collapsed}
      inert={collapsed}
      style={{ width: collapsed ? 0 : width }}
      className={cn(
        'isolate shrink-0 overflow-hidden border-t border-t-transparent outline-none',
        'transition-[width] duration-(--dur-panel) ease-(--ease)',
        !collapsed && 'border-r border-r-line',
      )}
    >
      <div style={{ width }} className="flex h-full flex-col">
        <PanelBoundary name="The sidebar">{children}</PanelBoundary>
      </div>
    </aside>
  )
}
