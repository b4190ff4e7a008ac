import { openFreshSession } from '../../connections/open-fresh-session'
import { cancelIsStuck, type QueryLifecycle } from '../../store/session/query-lifecycle'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { useElapsed } from './use-elapsed'

/** Offers what is left to do when the server does not stop a statement. */
export function StuckCancelActions({ lifecycle }: { lifecycle: QueryLifecycle }) {
  const { phase, since, cancelNote, runsOn } = lifecycle
  const waited = useElapsed(phase === 'cancelling' ? since : undefined)
  const isStuck = cancelNote !== undefined || cancelIsStuck(lifecycle, since + waited)
  if (phase !== 'cancelling' || !isStuck) return null
  const { cancelQuery, disconnect } = useSession.getState()
  return (
    <span className="flex gap-1">
      <Button type="button" size="xs" onClick={() => void cancelQuery()}>
        Cancel again
      </Button>
      <Button
        type="button"
        size="xs"
        variant="ghost"
        title={cancelNote ?? 'Open the connection anew to stop the statement'}
        onClick={() => void (runsOn ? disconnect() : openFreshSession())}
      >
        {runsOn ? 'Disconnect' : 'Reconnect to stop it'}
      </Button>
    </span>
  )
}
