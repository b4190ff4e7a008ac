import { Square } from 'lucide-react'
import { runCommand } from '../../commands/run-command'
import { shortcut } from '../../ui/shortcut'
import { formatElapsed, type QueryLifecycle } from '../../store/session/query-lifecycle'
import { useSession } from '../../store/use-session'
import { NoticeLine } from '../notice-list'
import { Button } from '../../ui/button'
import { Loading } from '../../ui/loading'
import { StuckCancelActions } from './stuck-cancel-actions'
import { useElapsed } from './use-elapsed'
import { workAhead } from './work-ahead'

export interface RunProgressPanelProps {
  readonly tabId: string
  readonly lifecycle: QueryLifecycle
}

/** Shows the state of a running statement in the place of its rows. */
export function RunProgressPanel({ tabId, lifecycle }: RunProgressPanelProps) {
  const { phase, since, startedAt, cancelNote } = lifecycle
  const elapsed = useElapsed(startedAt ?? since)
  const ahead = workAhead(tabId, lifecycle)
  const notice = useSession(
    ({ tabs }) => tabs.find(({ id }) => id === tabId)?.queryNotices.at(-1)?.notice,
  )
  return (
    <Loading>
      <span>
        {words(ahead ? 'queued' : phase)}{' '}
        <span className="tabular-nums">{formatElapsed(elapsed)}</span>
      </span>
      {phase === 'queued' && (
        <span className="max-w-90 text-12">
          Another tab uses this connection. This statement starts as soon as it is done.
        </span>
      )}
      {ahead && (
        <span className="max-w-90 text-12 wrap-anywhere">
          {ahead} uses this connection. This starts as soon as it is done.
        </span>
      )}
      {notice && (
        <span className="max-h-40 max-w-90 overflow-y-auto text-left">
          <NoticeLine notice={notice} />
        </span>
      )}
      {phase === 'cancelling' ? (
        <>
          {cancelNote && <span className="max-w-90 text-12">{cancelNote}</span>}
          <StuckCancelActions lifecycle={lifecycle} />
        </>
      ) : (
        <Button type="button" size="sm" onClick={() => runCommand('cancelQuery')}>
          <Square className="size-3 fill-current" />
          Cancel
          <span className="text-12 text-fg-2">{shortcut('cancelQuery')}</span>
        </Button>
      )}
    </Loading>
  )
}

function words(phase: QueryLifecycle['phase']): string {
  if (phase === 'queued') return 'Queued'
  return phase === 'cancelling' ? 'Cancelling…' : 'Running query…'
}
