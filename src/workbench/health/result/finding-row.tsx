/*
 * Draws one finding as a list item, with advice and a fix button where its action has them. Title,
 * evidence and statement pass through the presentation helpers before they are drawn. A click on
 * the button runs no SQL here: it hands the title and the action to the caller's handler.
 */
import { withoutAddresses } from '../../store/presentation/host-label'
import { statementLabel } from '../../store/presentation/statement-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { Button } from '../../ui/button'
import type { FindingAction, HealthFinding, HealthFix } from './health-result'
import { StatusDot } from './status-dot'

export interface FindingRowProps {
  finding: HealthFinding
  /**
   * Left out, it removes the button even when the action has SQL; a note is still shown.
   */
  onFix?: ((fix: HealthFix) => void) | undefined
}

/** One thing that a check found: what, on which evidence, and what can be done. */
export function FindingRow({ finding, onFix }: FindingRowProps) {
  // Note and SQL are tested separately: the note brings the advice line, the SQL the button, and
  // an action may have both.
  const { status, title, evidence, statement = '', action } = finding
  const presenting = usePresenting()
  return (
    <li className="flex items-start gap-2 py-2">
      <StatusDot status={status} className="mt-1.5" />
      <div className="min-w-0 flex-1 wrap-anywhere select-text">
        <p className="font-medium">{withoutAddresses(presenting, title)}</p>
        <p className="text-12/4.5 text-fg-2">
          {withoutAddresses(presenting, evidence)} {statementLabel(presenting, statement)}
        </p>
        {action?.note && <Advice action={action} />}
      </div>
      {action?.sql !== undefined && onFix && (
        <Button
          type="button"
          size="xs"
          className="shrink-0"
          onClick={() => onFix({ title, action: { ...action, sql: action.sql ?? '' } })}
        >
          {action.label}…
        </Button>
      )}
    </li>
  )
}

/** Beside a button that says what to do, the label would say it twice. */
function Advice({ action: { label, note, sql } }: { action: FindingAction }) {
  return (
    <p className="text-12/4.5 text-fg-2">
      {sql === undefined && <strong className="font-semibold text-fg">{label}: </strong>}
      {note}
    </p>
  )
}
