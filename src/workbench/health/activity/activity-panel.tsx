// The sessions of the server as they are now: what runs, who waits for whom, and the means to end it.

import { Pause, Play, RefreshCw } from 'lucide-react'
import { useMemo, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Badge } from '../../ui/badge'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Notice } from '../../ui/notice'
import { Strip } from '../../ui/strip'
import { useStill } from '../../ui/use-still'
import type { ActivityPanelProps } from '../postgres/pg-panels'
import { endSession, type SessionEnding } from './end-session'
import { momentsToKeep } from './same-session'
import { EndingDialog } from './ending-dialog'
import { FilterFields } from './filter-fields'
import { filterSessions, type SessionFilter } from './filter-sessions'
import { blockingChain, lockGraph } from './lock-graph'
import { LastRead } from './last-read'
import { LockWaits } from './lock-waits'
import type { HolderId, ServerSession } from './server-session'
import { SessionActions } from './session-actions'
import { sessionColumns } from './session-columns'
import { useActivity } from './use-activity'
import { useWideWindow } from './use-wide-window'

const NO_FILTER: SessionFilter = {
  search: '',
  database: null,
  showsIdle: true,
  showsCurrent: false,
}

export function ActivityPanel({ isShown }: ActivityPanelProps) {
  const [filter, setFilter] = useState(NO_FILTER)
  const [isPaused, setPaused] = useState(false)
  const [selected, setSelected] = useState<HolderId | null>(null)
  const [ending, setEnding] = useState<SessionEnding | null>(null) // waits for the user to confirm
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  const isWide = useWideWindow()
  const presenting = usePresenting()
  const shownError = useShownError()
  const activity = useActivity({ isShown, isHeld: isPaused || ending !== null })
  const { readAt, error, refresh, dismissError } = activity
  const [sessions, notePointer] = useStill(activity.sessions)

  const graph = useMemo(() => lockGraph(sessions), [sessions])
  const chain = useMemo(() => blockingChain(graph, selected), [graph, selected])
  const shown = filterSessions(sessions, filter)
  const selectedIndex = shown.findIndex(({ pid }) => pid === selected)

  /** A second click on the selected session clears the selection. */
  const select = (id: HolderId) => setSelected((selected) => (selected === id ? null : id))

  function askToEnd(mode: SessionEnding['mode'], session: ServerSession) {
    const { pid, query } = session
    const { activeConfig: connection } = useSession.getState()
    const moments = momentsToKeep(mode, session)
    setEnding({ mode, pid, moments, query: presenting ? '' : query, connection })
  }

  async function end(confirmed: SessionEnding) {
    setOutcome(null)
    try {
      setOutcome({ tone: 'info', text: await endSession(confirmed) })
    } catch (failure) {
      setOutcome({ tone: 'danger', text: errorText(failure) })
    }
    await refresh()
  }

  const actions: DataTableColumn<ServerSession> = {
    key: 'actions',
    label: <span className="sr-only">Actions</span>,
    width: 106,
    sans: true,
    render: (session) => (
      <SessionActions
        session={session}
        isSelected={session.pid === selected}
        isReadOnly={isReadOnly}
        onEnd={askToEnd}
      />
    ),
  }

  return (
    <>
      <Strip className="gap-3 bg-background px-4">
        <FilterFields sessions={sessions} filter={filter} onChange={setFilter} />
        <span className="ml-auto min-w-0 truncate text-12 text-fg-2 tabular-nums">
          {shown.length} of {sessions.length} sessions
          {readAt && (
            <>
              {' · '}
              <LastRead at={readAt} />
            </>
          )}
          {isPaused && ' · paused'}
        </span>
        <span className="flex shrink-0 gap-1">
          <IconButton label="Refresh now" variant="plain" onClick={() => void refresh()}>
            <RefreshCw />
          </IconButton>
          <IconButton
            label={isPaused ? 'Resume polling' : 'Pause polling'}
            variant="plain"
            active={isPaused}
            onClick={() => setPaused(!isPaused)}
          >
            {isPaused ? <Play /> : <Pause />}
          </IconButton>
        </span>
      </Strip>
      {error !== null && (
        <Notice tone="danger" className="mx-4 my-2" onDismiss={dismissError}>
          {shownError(error)}
        </Notice>
      )}
      {outcome && (
        <Notice tone={outcome.tone} className="mx-4 my-2" onDismiss={() => setOutcome(null)}>
          {shownError(outcome.text)}
        </Notice>
      )}
      {sessions.some(({ canSeeAll }) => !canSeeAll) && <PartialView />}
      <div onPointerMove={notePointer} className="contents">
        <LockWaits
          graph={graph}
          chain={chain}
          selected={selected}
          presenting={presenting}
          onSelect={select}
        />
        {shown.length > 0 ? (
          <DataTable
            ariaLabel="Sessions"
            columns={[...sessionColumns(isWide, presenting), actions]}
            rows={shown}
            rowKey={({ pid }) => pid}
            rowNumbers={false}
            fixedWidths
            selectedIndex={selectedIndex < 0 ? null : selectedIndex}
            isLive
            isMarked={({ pid }) => chain.has(pid)}
            onSelect={({ pid }) => select(pid)}
          />
        ) : (
          <NoSessions isReading={!readAt && error === null} isFiltered={sessions.length > 0} />
        )}
      </div>
      <EndingDialog ending={ending} onClose={() => setEnding(null)} onConfirm={end} />
    </>
  )
}

interface Outcome {
  readonly tone: 'info' | 'danger'
  readonly text: string
}

function PartialView() {
  return (
    <p className="flex shrink-0 items-center gap-2 border-b border-line px-4 py-1.5 text-12 text-fg-2">
      <Badge tone="warn">needs pg_monitor</Badge>
      Your role only sees its own sessions. Grant pg_monitor (or pg_read_all_stats) to see every
      session and its query.
    </p>
  )
}

function NoSessions({ isReading, isFiltered }: { isReading: boolean; isFiltered: boolean }) {
  if (isReading) return <EmptyState title="Reading the sessions…" />
  if (!isFiltered) return <EmptyState title="No activity" />
  return <EmptyState title="No sessions match" hint="Clear the filter or show idle sessions." />
}
