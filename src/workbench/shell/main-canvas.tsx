import { Activity } from 'react'
import { DisconnectedHome } from '../connections/disconnected-home'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { ConnectionsCanvas, EngineCanvas, HistoryCanvas, SettingsCanvas } from './lazy-screens'

/** The screen that fills the main area. */
export function MainCanvas() {
  const mode = useSession((session) => session.canvasMode)
  const connected = useSession((session) => session.connectionState === 'connected')
  const hasLaunched = useWorkbench((view) => view.hasLaunched)
  return (
    <>
      {connected && (
        // Hidden and not left out: after a look at another screen, results are where they were.
        <Activity mode={mode === 'database' ? 'visible' : 'hidden'}>
          <EngineCanvas />
        </Activity>
      )}
      {connected && mode === 'history' && <HistoryCanvas />}
      {mode === 'connections' && <ConnectionsCanvas />}
      {mode === 'settings' && <SettingsCanvas />}
      {!connected && hasLaunched && mode !== 'connections' && mode !== 'settings' && (
        <DisconnectedHome />
      )}
    </>
  )
}
