/*
 * Offers the two answers to a pending card and passes the decision to the session. Approving is
 * one click. Rejecting an action on the database first opens a small form for a reason, while
 * turning down a note takes effect at once. The form's state is local and is lost when the card
 * leaves the pending state, because the card then draws its outcome instead.
 */
import { useState } from 'react'
import { isMemoryAction, type AgentCard } from '../../store/session/agent-card'
import { ACTION_TITLE } from '../../store/ai/actions/action-words'
import { focusComposer } from '../../store/ai/use-composer-focus'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'

const MAX_REASON_CHARS = 300

/** The user's decision. Rejecting offers to say why, so that the next proposal is better. */
export function CardChoices({ card, subject }: { card: AgentCard; subject: string }) {
  const { id, action } = card
  // Read once without subscribing, as these are actions to call and not values to show.
  const { aiApproveAction, aiRejectAction } = useSession.getState()
  const [step, setStep] = useState<'choose' | 'explain'>('choose')
  // Kept outside the form, so going back to the choices and returning does not lose what was
  // typed.
  const [reason, setReason] = useState('')
  const [approve, refuse] = labelsOf(card)
  // Notes skip the form, so their rejection arrives without a reason.
  const hasReason = !isMemoryAction(action)

  function reject(why?: string) {
    // This raises the flag that the panel's effect waits for, and the effect moves the focus after
    // the next render.
    focusComposer() // the button goes, and the user may want to say more
    aiRejectAction(id, why)
  }

  if (step === 'explain') {
    return (
      <form
        className="flex flex-wrap gap-1.5"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and reload the page.
          event.preventDefault()
          // The reason is optional, so an untouched field passes an empty string, unlike a skipped
          // note, which passes undefined.
          reject(reason)
        }}
      >
        <Input
          autoFocus
          value={reason}
          maxLength={MAX_REASON_CHARS}
          placeholder="What should change? (optional)"
          aria-label="Why are you rejecting this? (optional)"
          onChange={(event) => setReason(event.target.value)}
          className="flex-1 basis-40"
        />
        <span className="flex gap-1.5">
          <Button type="submit" size="sm" aria-label="Reject and send the note">
            Reject
          </Button>
          <Button
            type="button"
            size="sm"
            variant="ghost"
            aria-label="Back to the choices"
            onClick={() => setStep('choose')}
          >
            Back
          </Button>
        </span>
      </form>
    )
  }
  return (
    <div className="flex flex-wrap gap-1.5">
      <Button
        type="button"
        size="sm"
        variant="primary"
        aria-label={`${approve}${namesAction(card) ? ` ${ACTION_TITLE[action.name].toLowerCase()}` : ''}: ${subject}`}
        onClick={() => void aiApproveAction(id)}
      >
        {approve}
      </Button>
      <Button
        type="button"
        size="sm"
        aria-label={`${refuse}: ${subject}`}
        onClick={() => (hasReason ? setStep('explain') : reject())}
      >
        {refuse}
      </Button>
    </div>
  )
}

/**
 * The first label belongs to approving and the second to refusing. Notes get words of their own,
 * because "Reject" would leave open whether a note is kept.
 */
function labelsOf({ action, mode }: AgentCard): readonly [approve: string, reject: string] {
  switch (action.name) {
    case 'show_table':
      return ['Apply', 'Reject']
    case 'run_query':
      return ['Run', 'Reject']
    case 'propose_change':
      // Any mode other than preview runs the statement on approval, so the label must say so.
      return [mode === 'preview' ? 'Preview with Safe Run' : 'Run it', 'Reject']
    case 'open_in_editor':
      return ['Open', 'Reject']
    case 'remember':
      return ['Remember', 'Skip']
    case 'forget':
      return ['Forget', 'Keep']
  }
}

/** Whether the button's accessible name includes the action: "Apply" or "Run" alone would be unclear. */
function namesAction({ action }: AgentCard): boolean {
  // For these three the action's title is put between the label and the subject, in lower case.
  // The other labels are followed by the subject alone.
  return ['show_table', 'run_query', 'open_in_editor'].includes(action.name)
}
