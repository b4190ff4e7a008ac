// The health screen: its title and buttons, around what the engine of the open connection has to show.

import { RefreshCw, X } from 'lucide-react'
import { useState } from 'react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { useSession } from '../store/use-session'
import { EmptyState } from '../ui/empty-state'
import { IconButton } from '../ui/icon-button'
import { ViewTitle } from '../ui/view-title'
import { ViewToolbar } from '../ui/view-toolbar'
import { healthScreens } from './health-screens'

export function HealthCanvas() {
  const [refreshes, setRefreshes] = useState(0)
  const engine = useSession((session) => session.activeConfig?.engine ?? 'postgres')
  const server = useSession(({ activeConfig }) => activeConfig && serverKey(activeConfig))
  const closePage = useSession((session) => session.closePage)
  const screen = healthScreens[engine]
  return (
    <section aria-label="Health" className="flex min-h-0 min-w-0 flex-1 flex-col bg-background">
      <ViewToolbar>
        <ViewTitle title="Health" meta={screen?.meta} />
        <div className="ml-auto flex shrink-0 items-center gap-2">
          <IconButton
            label="Run all checks again"
            variant="plain"
            onClick={() => setRefreshes((count) => count + 1)}
          >
            <RefreshCw />
          </IconButton>
          <IconButton label="Close health" title="Close (Esc)" variant="plain" onClick={closePage}>
            <X />
          </IconButton>
        </div>
      </ViewToolbar>
      {screen ? (
        <screen.Sections key={server} refreshes={refreshes} />
      ) : (
        <EmptyState title="There are no health checks for this engine" />
      )}
    </section>
  )
}

/** Identifies the database on screen. When it changes, the screen stays open but starts anew. */
function serverKey({ id, host, port, database }: ConnectionConfig): string {
  return [id, host, port, database].join(' ')
}
