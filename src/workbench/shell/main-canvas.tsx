/*
 * Fills the main area according to the canvas mode, the connection and whether the app has
 * launched. The database canvas stays mounted as long as there is a session to show, while a
 * second slot beside it changes with the mode. If that slot has no screen and there is no session,
 * the home for the disconnected state takes its place.
 */
import { Activity, type ComponentType } from 'react'
import { DisconnectedHome } from '../connections/disconnected-home'
import type { CanvasMode } from '../store/session/ui'
import { PanelBoundary } from '../ui/panel-boundary'
import { showsSession } from '../store/slices/connection-slice'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import {
  ConnectionsCanvas,
  EngineCanvas,
  HealthCanvas,
  HistoryCanvas,
  SettingsCanvas,
  WorkspaceHome,
} from './lazy-screens'

/**
 * A screen without the flag needs a session; MainCanvas leaves it out when there is none.
 */
interface FullPage {
  readonly Screen: ComponentType
  readonly withoutConnection?: true
}

/** The screens that take the whole main area, by mode. The database's own canvas stays below them. */
const fullPages: Record<Exclude<CanvasMode, 'database'>, FullPage> = {
  connections: { Screen: ConnectionsCanvas, withoutConnection: true },
  history: { Screen: HistoryCanvas },
  settings: { Screen: SettingsCanvas, withoutConnection: true },
  monitor: { Screen: HealthCanvas },
}

export function MainCanvas() {
  const mode = useSession((session) => session.canvasMode)
  const connected = useSession(showsSession)
  const hasLaunched = useWorkbench((view) => view.hasLaunched)
  const page = mode === 'database' ? undefined : fullPages[mode]
  // Without a connection, history gives undefined here and the disconnected home appears, while
  // settings still shows. In database mode page is undefined even when connected, since
  // EngineCanvas covers that case.
  const Screen = connected || page?.withoutConnection ? page?.Screen : undefined
  return (
    <>
      {connected && (
        // Hidden and not removed, so that results are where they were after a look at another screen.
        <Activity mode={mode === 'database' ? 'visible' : 'hidden'}>
          <PanelBoundary name="The database screen">
            <EngineCanvas />
          </PanelBoundary>
        </Activity>
      )}
      <PanelBoundary name="This screen" resetKey={`${mode} ${connected}`}>
        {Screen ? (
          <Screen />
        ) : (
          !connected &&
          hasLaunched && (
            <DisconnectedHome>
              <WorkspaceHome />
            </DisconnectedHome>
          )
        )}
      </PanelBoundary>
    </>
  )
}
