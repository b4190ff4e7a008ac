/*
 * Draws four icon buttons for one server session in a table row. Copy and open act on the query
 * text right here, while cancel and terminate only hand the session to onEnd, so the parent
 * decides what follows. The last two are disabled for the own session and on a read-only
 * connection, and their tooltip then gives the reason.
 */
import { CircleStop, Copy, PowerOff, SquarePen } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { isOwnSession, type ServerSession } from './server-session'

export interface SessionActionsProps {
  session: ServerSession
  isSelected: boolean // its buttons are then always visible, and can be reached with Tab
  isReadOnly: boolean
  onEnd: (mode: 'cancel' | 'terminate', session: ServerSession) => void
}

export function SessionActions({ session, isSelected, isReadOnly, onEnd }: SessionActionsProps) {
  const { pid, query } = session
  const isOwn = isOwnSession(session)
  // Read-only comes first: an own session on a read-only connection gets the read-only text.
  // Undefined lets the ?? below fall back to the normal tooltip.
  const whyNot = (own: string) =>
    isReadOnly ? 'This connection is read-only' : isOwn ? own : undefined
  // With -1 the buttons can still be clicked but Tab skips them, so the keyboard passes four
  // buttons for the selected row and not four for every row.
  const tabIndex = isSelected ? 0 : -1
  return (
    <span
      className={
        isSelected ? 'flex' : 'flex opacity-0 focus-within:opacity-100 [tr:hover_&]:opacity-100'
      }
    >
      <ActionButton
        tabIndex={tabIndex}
        aria-label={`Copy query of pid ${pid}`}
        title="Copy query"
        disabled={query === ''}
        onClick={() => void navigator.clipboard.writeText(query)}
      >
        <Copy />
      </ActionButton>
      <ActionButton
        tabIndex={tabIndex}
        aria-label={`Open query of pid ${pid} in a new SQL tab`}
        title="Open in a new SQL tab"
        disabled={query === ''}
        onClick={() => useSession.getState().reuseHistoryQuery(query)}
      >
        <SquarePen />
      </ActionButton>
      <ActionButton
        tabIndex={tabIndex}
        aria-label={`Cancel query of pid ${pid}`}
        title={
          whyNot('Ketrel’s own session — cancel it from the editor') ??
          'Cancel query (pg_cancel_backend)'
        }
        disabled={isOwn || isReadOnly}
        onClick={() => onEnd('cancel', session)}
      >
        <CircleStop />
      </ActionButton>
      <ActionButton
        tabIndex={tabIndex}
        aria-label={`Terminate session ${pid}`}
        title={
          whyNot('Ketrel’s own session — disconnect instead') ??
          'Terminate session (pg_terminate_backend)'
        }
        className="not-disabled:hover:text-danger-text"
        disabled={isOwn || isReadOnly}
        onClick={() => onEnd('terminate', session)}
      >
        <PowerOff />
      </ActionButton>
    </span>
  )
}

/**
 * The given props are spread last, so a caller can override the type, variant or size set here.
 */
function ActionButton(button: ComponentProps<'button'>) {
  return <Button type="button" variant="ghost" size="icon-xs" {...button} />
}
