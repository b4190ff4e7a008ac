// Shows what was run: the user's query history, and the audit log of audited connections.

import { X } from 'lucide-react'
import { useState } from 'react'
import { plural } from '../../../shared/plural'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { IconButton } from '../../ui/icon-button'
import { Segmented } from '../../ui/segmented'
import { ViewTitle } from '../../ui/view-title'
import { ViewToolbar } from '../../ui/view-toolbar'
import { AuditLog } from './audit-log'
import { HistoryBrowser } from './history-browser'

type HistoryView = 'queries' | 'audit'

/**
 * Keyed by the values of `HistoryView`, as the open view picks its title and explanation from
 * here.
 */
const TITLES = {
  queries: { title: 'Query history', meta: 'Click an entry to open it in a new SQL tab' },
  audit: {
    title: 'Audit log',
    meta: 'Append-only record of statements run on audited connections',
  },
}

/**
 * Switches between the user's queries and the audit log, and asks before the history is cleared.
 * Only the chosen view is mounted, so switching drops the other one's local state, such as a
 * snippet name half typed. The filter of the queries lives in the store and is still there on
 * return.
 */
export function HistoryCanvas() {
  const [view, setView] = useState<HistoryView>('queries')
  const [isClearing, setClearing] = useState(false)
  // Selecting the length and not the list spares a render when the entries change but their number
  // does not.
  const count = useSession((session) => session.history.length)
  // Read without a subscription, since these are only called and never drawn.
  const { closePage, clearHistory, reuseHistoryQuery } = useSession.getState()
  return (
    <section aria-label="History" className="flex min-h-0 flex-1 flex-col bg-background">
      <ViewToolbar>
        <ViewTitle {...TITLES[view]} />
        <div className="ml-auto flex shrink-0 items-center gap-2">
          {view === 'queries' && (
            <Button
              type="button"
              variant="ghost"
              size="sm"
              disabled={count === 0}
              onClick={() => setClearing(true)}
            >
              Clear…
            </Button>
          )}
          <Segmented<HistoryView>
            ariaLabel="History view"
            options={[
              { value: 'queries', label: 'Queries' },
              { value: 'audit', label: 'Audit' },
            ]}
            value={view}
            onChange={setView}
          />
          <IconButton label="Close history" title="Close (Esc)" variant="plain" onClick={closePage}>
            <X />
          </IconButton>
        </div>
      </ViewToolbar>
      {view === 'queries' ? <HistoryBrowser onReuse={reuseHistoryQuery} /> : <AuditLog />}
      <ConfirmDialog
        open={isClearing}
        onOpenChange={setClearing}
        title="Clear all query history?"
        description={whatIsCleared(count)}
        confirmLabel="Clear history"
        onConfirm={() => {
          // Nothing awaits this promise, so a rejection has to be caught here or it would go
          // unhandled.
          clearHistory().catch((error) => console.error('[ketrel] history.clear failed', error))
        }}
      />
    </section>
  )
}

/** Says that clearing removes more than the list shows, which is filtered and ends after its first entries. */
function whatIsCleared(listed: number): string {
  // In an English locale 1200 gives "1,200 entries" and 1 gives "1 entry".
  const entries = `${listed.toLocaleString()} ${plural(listed, 'entry', 'entries')}`
  return `The statements of every connection will be removed from the local store, not only the ${entries} listed here. This cannot be undone.`
}
