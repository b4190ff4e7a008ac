/*
 * Renders the buttons at the right end of the top bar: reload, health, presentation mode, command
 * palette and the right sidebar. Each button subscribes to the session fields it needs through its
 * own selector, so a change there does not re-render the whole row. Presses go either through
 * `runCommand`, which the keyboard shortcuts use too, or straight to a session action.
 */
import { Activity, Command, PanelRight, Presentation, RefreshCw } from 'lucide-react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { runCommand } from '../../commands/run-command'
import { shortcut } from '../../ui/shortcut'
import { offersHealth } from '../offers-health'
import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { ToolbarButton } from '../../ui/toolbar-button'
import { ToolbarGroup } from '../../ui/toolbar-group'

/**
 * The top bar passes the result of `showsSession` as `connected`, so it is true for a lost
 * connection as well. The buttons behind it can therefore show while `connectionState` is
 * something other than 'connected'.
 */
export function RightClusters({ connected }: { connected: boolean }) {
  const showsDatabase = useSession((session) => session.canvasMode === 'database')
  return (
    <>
      <ToolbarGroup>
        {connected && <ReloadButton />}
        {connected && <HealthButton />}
        <PresentationButton />
        <PaletteButton />
      </ToolbarGroup>
      {connected && (
        // Only made invisible on the other screens, or the buttons beside it would move.
        <div className={cn(!showsDatabase && 'invisible')}>
          <RightRailGroup />
        </div>
      )}
    </>
  )
}

function ReloadButton() {
  const isLoading = useSession((session) => session.schemaLoading)
  return (
    <ToolbarButton label="Reload schema and current table" disabled={isLoading} onClick={reloadAll}>
      <RefreshCw className={cn(isLoading && 'animate-spin')} />
    </ToolbarButton>
  )
}

/**
 * Reads the session with `getState` at the moment of the press, so the button need not subscribe
 * to the connection or the tabs.
 */
function reloadAll(): void {
  const session = useSession.getState()
  if (!engineCaps(session.activeConfig?.engine).sql) {
    runCommand('refresh') // these engines have no schema, but an overview of their own
    return
  }
  // Not awaited: the table refresh below starts without waiting for the schema. With another kind
  // of tab in front, or none, only the schema is reloaded.
  void session.refreshSchema()
  if (activeTab(session)?.kind === 'table') session.refreshTable()
}

function HealthButton() {
  const isShown = useSession((session) => session.canvasMode === 'monitor')
  const setCanvasMode = useSession((session) => session.setCanvasMode)
  const isOffered = useSession((session) => offersHealth(session.activeConfig?.engine))
  // Stands below the hooks, since React needs the same hooks in the same order at each render.
  if (!isOffered) return null
  return (
    <ToolbarButton
      label="Health advisor"
      active={isShown}
      onClick={() => setCanvasMode(isShown ? 'database' : 'monitor')}
    >
      <Activity />
    </ToolbarButton>
  )
}

function PresentationButton() {
  const isOn = useSession((session) => session.settings.presentationMode)
  return (
    <ToolbarButton
      label={`Turn ${isOn ? 'off' : 'on'} presentation mode (${shortcut('presentationMode')})`}
      active={isOn}
      tone={isOn ? 'accent' : 'default'}
      onClick={() => runCommand('presentationMode')}
    >
      <Presentation />
    </ToolbarButton>
  )
}

function PaletteButton() {
  const togglePalette = useSession((session) => session.togglePalette)
  return (
    <ToolbarButton label={`Open anything (${shortcut('palette')})`} onClick={togglePalette}>
      <Command />
    </ToolbarButton>
  )
}

function RightRailGroup() {
  const mode = useSession((session) => session.rightPanelMode)
  const setMode = useSession((session) => session.setRightPanelMode)
  // A mode of null means that the sidebar is closed. Opening it here selects 'details', whichever
  // panel was shown before.
  const isShown = mode !== null
  return (
    <ToolbarGroup>
      <ToolbarButton
        label={`${isShown ? 'Hide' : 'Show'} right sidebar (${shortcut('toggleRightSidebar')})`}
        active={isShown}
        onClick={() => setMode(isShown ? null : 'details')}
      >
        <PanelRight />
      </ToolbarButton>
    </ToolbarGroup>
  )
}
