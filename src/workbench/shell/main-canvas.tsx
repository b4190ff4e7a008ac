import { Activity, Suspense, useEffect } from 'react'
import { engineCaps } from '../../shared/engines/engine-caps'
import { fetchSqlEditor } from '../editor/sql-code-editor'
import { DisconnectedHome } from '../home/disconnected-home'
import { isSplit } from '../panes/pane-layout'
import { SplitCanvas } from '../panes/split-canvas'
import { usePanes } from '../panes/use-panes'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { lazyNamed } from '../ui/lazy-named'
import { PaneCanvas } from './pane-canvas'

const ConnectionsCanvas = lazyNamed(
  () => import('../connections/connections-canvas'),
  'ConnectionsCanvas',
)
const HistoryCanvas = lazyNamed(() => import('../history/history-canvas'), 'HistoryCanvas')
const SettingsCanvas = lazyNamed(() => import('../settings/settings-canvas'), 'SettingsCanvas')

/** The screen that fills the main area. Large ones are fetched when they are first shown. */
export function MainCanvas() {
  const mode = useSession((session) => session.canvasMode)
  const connected = useSession((session) => session.connectionState === 'connected')
  const connecting = useSession((session) => session.connectionState === 'connecting')
  const hasLaunched = useWorkbench((view) => view.hasLaunched)
  useEffect(() => {
    if (connecting) fetchSqlEditor()
  }, [connecting])
  return (
    <Suspense>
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
    </Suspense>
  )
}

function EngineCanvas() {
  const speaksSql = useSession((session) => engineCaps(session.activeConfig?.engine).sql)
  const split = usePanes(isSplit)
  if (!speaksSql) return null
  return split ? <SplitCanvas /> : <PaneCanvas />
}
