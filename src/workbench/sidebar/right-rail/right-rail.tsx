/*
 * Lays out the right column: a resizer, a head that switches between details and assistant, and
 * the chosen panel inside an error boundary. The mode in the session store says what the user
 * chose. shownPanel turns it into what the current engine and pooling allow, and the panels table
 * gives the component. Two hooks may change the stored mode on their own, one for narrow windows
 * and one for leaving a table's tab.
 */
import { useEffect, type ComponentType } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { DetailsPanel } from '../details/details-panel'
import { SidebarResizer } from '../sidebar-resizer'
import type { RightPanelMode } from '../../store/session/ui'
import { useActiveTabSelect } from '../../store/panes/use-active-tab'
import { useSession } from '../../store/use-session'
import { lazyNamed } from '../../ui/lazy-named'
import { PanelBoundary } from '../../ui/panel-boundary'
import { Segmented } from '../../ui/segmented'
import { shortcut } from '../../ui/shortcut'
import { QueryPanel } from './query-panel'
import { RlsPanel } from './rls-panel'
import { RolePanel } from './role-panel'
import { SessionToolsMenu } from './session-tools-menu'
import { shownPanel } from './shown-panel'
import { useNarrowWindow } from './use-narrow-window'

/**
 * The dynamic import keeps the assistant's code out of the rail's own module.
 */
const AiPanel = lazyNamed(() => import('../../ai/ai-panel'), 'AiPanel')

/** The column at the right of the canvas, which shows one panel at a time. */
export function RightRail() {
  const mode = useSession((session) => session.rightPanelMode)
  const engine = useSession((session) => session.activeConfig?.engine)
  const width = useSession((session) => session.settings.rightSidebarWidth)
  // These hooks stand before the early return. React needs the same hooks on each render, and a
  // closed rail must still listen for the window growing wide enough to open again.
  useNarrowWindow()
  useLeaveTableTools()
  const tabId = useActiveTabSelect((tab) => tab?.id)
  const pooling = useSession((session) => session.pooling)
  if (mode === null) return null
  // Only the shown panel falls back, while the stored mode stays. With mode 'role' a SQLite
  // connection shows the details, and a later PostgreSQL connection without transaction pooling
  // shows the roles again.
  const shown = shownPanel(mode, engine, pooling)
  const Panel = panels[shown]
  if (!Panel) return null
  // The boundary's resetKey joins panel and tab, so an error met in one of them is not tied to the
  // next. Closing from the boundary sets null, which hides the whole rail.
  return (
    <>
      <SidebarResizer side="right" />
      <aside
        aria-label="Right sidebar"
        tabIndex={-1}
        data-panel=""
        style={{ width }}
        className="isolate flex shrink-0 flex-col border-t border-l border-line bg-surface outline-none max-[1199px]:max-w-65"
      >
        <Head shown={shown} />
        <PanelBoundary
          name="This panel"
          resetKey={`${shown} ${tabId}`}
          onClose={() => useSession.getState().setRightPanelMode(null)}
        >
          <Panel />
        </PanelBoundary>
      </aside>
    </>
  )
}

/**
 * While a tool such as 'query' is shown, the value matches neither option of the switch. The tools
 * menu appears only for engines that speak SQL.
 */
function Head({ shown }: { shown: RightPanelMode }) {
  const caps = useSession((session) => engineCaps(session.activeConfig?.engine))
  const setMode = useSession((session) => session.setRightPanelMode)
  return (
    <div className="grid h-9 shrink-0 grid-cols-[1fr_auto_1fr] items-center px-2">
      <Segmented<RightPanelMode>
        ariaLabel="Right sidebar pane"
        value={shown}
        onChange={setMode}
        options={[
          { value: 'details', label: 'Details' },
          { value: 'ai', label: 'Assistant', title: `Assistant (${shortcut('toggleAi')})` },
        ]}
        className="col-start-2"
      />
      {caps.sql && (
        <span className="col-start-3 justify-self-end">
          <SessionToolsMenu caps={caps} />
        </span>
      )}
    </div>
  )
}

/**
 * The Record type makes the compiler ask for an entry when a new mode is added.
 */
const panels: Record<RightPanelMode, ComponentType | undefined> = {
  details: DetailsPanel,
  ai: AiPanel,
  query: QueryPanel,
  role: RolePanel,
  rls: RlsPanel,
}

/** Returns to the details when the user leaves the tab of a table while one of the tools for tables is open. */
function useLeaveTableTools(): void {
  const mode = useSession((session) => session.rightPanelMode)
  // No active tab counts as not being a table.
  const isTable = useActiveTabSelect((tab) => tab?.kind === 'table')
  useEffect(() => {
    // The role tool is left out because a role belongs to the session, not to a table.
    if (!isTable && (mode === 'query' || mode === 'rls')) {
      useSession.getState().setRightPanelMode('details')
    }
  }, [isTable, mode])
}
