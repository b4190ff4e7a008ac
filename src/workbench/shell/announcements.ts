// What a screen reader says of a change that others see: how a run ended, and whether there is a connection.

import { plural } from '../../shared/plural'
import { redactRowValues } from '../../shared/redaction/redact-row-values'
import { knownRowCount } from '../../shared/results/known-row-count'
import type { QueryResult } from '../../shared/results/query-result'
import { linesInEditor } from '../results/lines-in-editor'
import { connectionLabel } from '../store/presentation/connection-label'
import { activeTab } from '../store/tabs/patch-tab'
import type { QueryPhase } from '../store/session/query-lifecycle'
import type { Session } from '../store/session/session'

export interface Announcements {
  readonly status?: string // spoken when the reader has finished its sentence
  readonly alert?: string // spoken at once
}

export function announcementsFor(session: Session, previous: Session): Announcements {
  const { alert, ...others } = {
    ...runOutcome(session, previous),
    ...enteredPhase(session, previous),
    ...connectionChange(session, previous),
    ...commitFailure(session, previous),
  }
  if (alert === undefined) return others
  // An audience must not hear what it can't see.
  return { ...others, alert: session.settings.presentationMode ? redactRowValues(alert) : alert }
}

const MOST_CHARS = 500

/** Cuts a long message: nobody listens for an hour, and the screen has the rest. */
function spoken(text: string): string {
  return text.length > MOST_CHARS ? `${text.slice(0, MOST_CHARS)}…` : text
}

export function describeQueryOutcome(
  result: Pick<QueryResult, 'columns' | 'command' | 'rowCount' | 'truncated' | 'durationMs'> | null,
  error: string | null,
  phase: QueryPhase,
  lifeMessage?: string,
  engine?: string,
): string {
  if (phase === 'cancelled') return 'Query cancelled'
  if (phase === 'unknown') {
    return 'Outcome unknown: the connection dropped after the statement was sent. Check the data.'
  }
  if (phase === 'disconnected') {
    return `Connection dropped: ${spoken(lifeMessage ?? 'query not finished')}`
  }
  if (error) return `Query failed: ${spoken(error)}`
  if (!result) return 'Query finished'
  const { command, truncated, durationMs } = result
  const rowCount = knownRowCount(result, engine)
  const rows = rowCount !== undefined && `${rowCount.toLocaleString()} ${plural(rowCount, 'row')}`
  return [
    command && command !== 'SELECT' && command,
    truncated ? `${rows} (truncated)` : rows,
    `${Math.round(durationMs)} ms`,
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Reports the end of a run in the active tab, but not after a switch of tabs: it may have ended long ago. */
function runOutcome(session: Session, previous: Session): Announcements {
  const tab = activeTab(session)
  const before = activeTab(previous)
  if (!tab || tab.id !== before?.id) return {}
  if (before.queryRunState !== 'running' || tab.queryRunState === 'running') return {}
  const { phase, message } = tab.queryLifecycle
  const engine = session.activeConfig?.engine
  const error = tab.queryError && linesInEditor(tab.queryError, tab.queryFailedIn?.linesBefore)
  const text = describeQueryOutcome(tab.queryResult, error, phase, message, engine)
  return error && phase !== 'cancelled' ? { alert: text } : { status: text }
}

function enteredPhase(session: Session, previous: Session): Announcements {
  const phase = activeTab(session)?.queryLifecycle.phase
  if (phase === activeTab(previous)?.queryLifecycle.phase) return {}
  if (phase === 'cancelling') return { status: 'Cancelling query' }
  return phase === 'queued' ? { status: 'Query queued behind another' } : {}
}

function connectionChange(session: Session, previous: Session): Announcements {
  const { connectionState: state, activeConfig } = session
  const name = activeConfig?.name
  if (state === previous.connectionState && name === previous.activeConfig?.name) return {}
  const shownName = activeConfig && connectionLabel(session.settings.presentationMode, activeConfig)
  switch (state) {
    case 'connected':
      return { status: name ? `Connected to ${shownName}` : 'Connected' }
    case 'error':
      return { alert: 'Connection failed' }
    case 'idle':
      return previous.connectionState === 'connected' ? { status: 'Disconnected' } : {}
    case 'connecting':
      return {}
  }
}

function commitFailure(session: Session, previous: Session): Announcements {
  const { pendingEditsErrors: failures } = session
  if (failures === previous.pendingEditsErrors) return {}
  const [tabId, failure] = [...failures].at(-1) ?? []
  // A second one may say the same, and one that goes leaves older ones.
  if (!failure || failure === previous.pendingEditsErrors.get(tabId!)) return {}
  return { alert: `Commit failed: ${spoken(failure.message)}` }
}
