/*
 * Tells in one line how an answered card ended, chosen by its status. The note of the card gives
 * the detail: progress while running, a remark after the end, or the error of a failure. An
 * applied action that kept a snapshot also offers to undo it, and once undone the line says just
 * that.
 */
import { Undo2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { isMemoryAction, type AgentCard } from '../../store/session/agent-card'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'

/** What became of a card that the user, or someone else, has answered. */
export function CardOutcome({ card, subject }: { card: AgentCard; subject: string }) {
  const { action, status, note, undone } = card
  // Called before the switch because a hook has to run on each render. It turns the error into the
  // text that may be shown, and only the failed case uses it.
  const shown = useShownError()
  switch (status) {
    case 'pending':
      return null
    case 'running':
      // The status role has screen readers announce progress when they are idle, while the alert
      // role of a failure interrupts them.
      return (
        <p role="status" className="flex items-start gap-1.5 text-12 text-fg-2">
          <Spinner className="mt-0.5 size-3" />
          <span className="min-w-0 wrap-anywhere">{note ?? 'Working…'}</span>
        </p>
      )
    case 'applied': {
      // Comes before the other cases, so an undone card shows neither its old note nor a second
      // Undo.
      if (undone) return <Line>Undone</Line>
      if (isMemoryAction(action)) {
        return <Line>{action.name === 'remember' ? 'Remembered' : 'Forgotten'}</Line>
      }
      // A snapshot is what undoing needs, so an action without one ends in plain "Applied".
      return (
        <Line note={note}>
          Applied
          {card.snapshot && <UndoButton cardId={card.id} subject={subject} />}
        </Line>
      )
    }
    case 'rejected': {
      const words = { remember: 'Skipped', forget: 'Kept' } as const
      // "forget" gives "Kept" and "remember" gives "Skipped". The other names are not in the table
      // and give "Rejected".
      const word = action.name in words ? words[action.name as keyof typeof words] : 'Rejected'
      return <Line note={note}>{word}</Line>
    }
    case 'cancelled':
      return <Line note={note}>Cancelled</Line> // the note says whether something may have run
    case 'failed':
      // A missing or empty message both end in "unknown error", so the line does not break off
      // after the colon.
      return (
        <p role="alert" className="text-12 wrap-anywhere text-danger-text">
          Failed: {shown(note) || 'unknown error'}
        </p>
      )
  }
}

/**
 * The note follows after a dot, and an empty one leaves out the dot as well.
 */
function Line({ children, note }: { children: ReactNode; note?: string | undefined }) {
  return (
    <p className="text-12 wrap-anywhere">
      {children}
      {note && <span className="text-fg-2"> · {note}</span>}
    </p>
  )
}

/**
 * Passes just the card's id, so the session has to find the snapshot itself. The dot is written as
 * a string because JSX drops white space at line ends.
 */
function UndoButton({ cardId, subject }: { cardId: string; subject: string }) {
  return (
    <>
      {' · '}
      <Button
        type="button"
        variant="link"
        className="inline text-12"
        aria-label={`Undo the view change on ${subject}`}
        onClick={() => void useSession.getState().aiUndoAction(cardId)}
      >
        <Undo2 className="mr-1 inline size-3 align-[-2px]" />
        Undo
      </Button>
    </>
  )
}
