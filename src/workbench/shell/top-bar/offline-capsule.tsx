import { ChevronsUpDown } from 'lucide-react'
import { useState } from 'react'
import { ConnectionProblem } from '../../connections/connection-problem'
import { focusFieldOnceShown } from '../../connections/focus-field'
import { stopConnecting } from '../../connections/stop-connecting'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { useShownFailure } from '../../connections/use-shown-failure'
import { useDataFiles } from '../../store/data-files/use-data-files'
import { useReconnect } from '../../store/use-reconnect'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Dot, type DotTone } from '../../ui/dot'
import { IconButton } from '../../ui/icon-button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { Spinner } from '../../ui/spinner'
import { ConnectionSwitcher } from './connection-switcher'
import { offlineStatus, type OfflineStatus } from './offline-status'
import { useNow } from '../../ui/use-now'

/** The status capsule without a connection: what is happening, and the next step on a click. */
export function OfflineCapsule() {
  const reconnect = useReconnect()
  const connectionState = useSession((session) => session.connectionState)
  const tried = useSession((session) => session.tried)
  const openedPercent = useDataFiles((state) => state.openedPercent)
  const last = useSession(({ savedConnections, settings }) =>
    savedConnections.find(({ id }) => id === settings.lastConnectionId),
  )
  const lost = useSession(({ isLostScreenKept, activeConfig }) =>
    isLostScreenKept ? activeConfig : null,
  )
  const { phase, lastError, lastDiagnosis } = reconnect
  const failure = useShownFailure()
  const labelOf = useConnectionLabel()
  const shown = <Named extends { name: string; host?: string }>(connection: Named) => ({
    ...connection,
    name: labelOf(connection),
  })
  const now = useNow(phase === 'waiting' ? 1_000 : null)
  const status = offlineStatus(
    {
      ...reconnect,
      connectionState,
      openedPercent: tried?.engine === 'duckdb' ? openedPercent : null,
      tried: tried && shown(tried),
      lost: lost && shown(lost),
      last: last && shown(last),
      target: reconnect.target && shown(reconnect.target),
    },
    now,
  )
  const { text, click } = status

  const label = (
    <>
      <Mark mark={status.mark} />
      <span className="truncate tabular-nums">{text}</span>
      {status.mark === 'waiting' && (
        <span className="ml-auto shrink-0 pl-3 text-fg-2 group-hover:text-fg">Reconnect now</span>
      )}
    </>
  )
  return (
    <>
      {click ? (
        <button
          type="button"
          title={failure.text([text, hintOf(lastError, lastDiagnosis)].join('\n\n').trim())}
          onClick={() => {
            if (click === 'retry') void reconnect.reconnectNow()
            else if (click === 'reopen') void useSession.getState().reopenLost()
            else if (last) reconnect.start(last, 'manual')
          }}
          className="group flex h-6 min-w-0 flex-1 items-center gap-2 rounded-pill text-left outline-none focus-visible:shadow-focus"
        >
          {label}
        </button>
      ) : (
        <span title={text} className="flex min-w-0 flex-1 items-center gap-2">
          {label}
        </span>
      )}
      {status.mark === 'busy' && (
        <Button
          type="button"
          variant="ghost"
          size="xs"
          className="ml-2 shrink-0 rounded-pill"
          onClick={stopConnecting}
        >
          Cancel
        </Button>
      )}
      {phase === 'failed' && <ProblemButton />}
      <ConnectionSwitcher
        trigger={
          <IconButton label="Switch connection" variant="plain" className="ml-1 rounded-pill">
            <ChevronsUpDown className="size-3" />
          </IconButton>
        }
      />
    </>
  )
}

const tones: Readonly<Record<Exclude<OfflineStatus['mark'], 'busy'>, DotTone>> = {
  waiting: 'warning',
  failed: 'danger',
  idle: 'neutral',
}

function Mark({ mark }: Pick<OfflineStatus, 'mark'>) {
  return mark === 'busy' ? <Spinner /> : <Dot tone={tones[mark]} />
}

function hintOf(
  error: string | null,
  diagnosis: { detail: string; fixes: readonly string[] } | null,
): string {
  if (diagnosis) return [diagnosis.detail, diagnosis.fixes[0]].filter(Boolean).join('\n')
  return error === null ? '' : `Last error: ${error}`
}

function ProblemButton() {
  const target = useReconnect((reconnect) => reconnect.target)
  const diagnosis = useReconnect((reconnect) => reconnect.lastDiagnosis)
  const shown = useShownFailure()
  const engine = useSession(
    ({ savedConnections }) => savedConnections.find(({ id }) => id === target?.id)?.engine,
  )
  const editConnection = useSession((session) => session.editConnection)
  const [open, setOpen] = useState(false)
  if (!target || !diagnosis) return null
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button type="button" variant="ghost" size="xs" className="ml-2 shrink-0 rounded-pill">
          Why?
        </Button>
      </PopoverTrigger>
      <PopoverContent
        aria-label="Why the connection was lost"
        align="end"
        sideOffset={8}
        className="w-105 p-0"
      >
        <ConnectionProblem
          diagnosis={shown.diagnosis(diagnosis)}
          engine={engine}
          onFocusField={(field) => {
            setOpen(false)
            void editConnection(target.id).then(() => focusFieldOnceShown(field, engine))
          }}
        />
      </PopoverContent>
    </Popover>
  )
}
