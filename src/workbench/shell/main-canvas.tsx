import { Suspense } from 'react'
import { useSession } from '../store/use-session'
import { lazyNamed } from '../ui/lazy-named'
import { PaneCanvas } from './pane-canvas'

const ConnectionsCanvas = lazyNamed(
  () => import('../connections/connections-canvas'),
  'ConnectionsCanvas',
)

/** The screen that fills the main area. Large ones are fetched when they are first shown. */
export function MainCanvas() {
  return (
    <Suspense>
      <Screen />
    </Suspense>
  )
}

function Screen() {
  const mode = useSession((session) => session.canvasMode)
  const connected = useSession((session) => session.connectionState === 'connected')
  if (mode === 'connections') return <ConnectionsCanvas />
  if (mode === 'database' && connected) return <PaneCanvas />
  return null
}
