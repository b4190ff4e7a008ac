/*
 * Shows the staged changes of a table below it, with the SQL, a check of that SQL, the last
 * failure and the buttons that decide what happens next. The plan supplies either the SQL or the
 * reason for a refusal, while the apply state picks the messages and the meaning of the buttons.
 * Applying and checking an outcome are both passed to noteSave under the id of the table. Local
 * state covers just the visibility of the SQL and whether the check blocks.
 */
import { useState } from 'react'
import { counted } from '../../../shared/plural'
import { MigrationCheckPanel } from '../../editor/migrations/migration-check-panel'
import { useShownError } from '../../store/presentation/use-shown-error'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { SqlText } from '../inputs/sql-text'
import { cancelUnseenWrite } from '../../store/edits/cancel-unseen-write'
import { noteSave } from '../../store/tabs/saves-of-tabs'
import { useSession } from '../../store/use-session'
import { applyEdits, checkOutcome } from './apply-edits'
import type { EditPlan } from './plan-of-edits'
import { discardStructureEdits } from './stage-edits'
import type { ApplyState, ShownTable } from './structure-tabs'

/** What is staged, as the SQL that would run, and the decision about it. */
export function StagedPanel({
  table,
  plan,
  count,
  apply,
}: {
  table: ShownTable
  /**
   * Apply runs only with a 'ready' plan. A refused one shows its message in the place of the SQL.
   */
  plan: EditPlan
  count: number
  /**
   * While 'running', the left button cancels the write instead of discarding the edits. When
   * 'undecided', Check again takes the place of Apply, so the same changes cannot be sent a second
   * time from here before the outcome is known.
   */
  apply: ApplyState | undefined
}) {
  const [showsSql, setShowsSql] = useState(true)
  // Set by the migration check panel through onBlockedChange. As long as it is true, Apply is
  // disabled and its title says why.
  const [isBlocked, setBlocked] = useState(false)
  const isRunning = apply?.state === 'running'
  const shown = useShownError()
  // Empty unless the plan is ready, which also keeps the check panel from being rendered without
  // SQL to check.
  const sql = plan.state === 'ready' ? plan.sql : ''
  return (
    <section
      aria-label="Staged changes"
      className="flex max-h-1/2 min-h-0 shrink-0 flex-col border-t border-line bg-surface"
    >
      {/* Side by side, so that as much as possible of the table stays in view. */}
      <div className="flex min-h-0 gap-2 px-4 pt-3 *:min-h-0 *:min-w-0 *:flex-1 empty:hidden">
        {sql !== '' && <MigrationCheckPanel sql={sql} onBlockedChange={setBlocked} />}
        {showsSql && <SqlText sql={sql} error={plan.state === 'refused' ? plan.message : null} />}
      </div>
      {apply?.state === 'failed' && (
        <FieldError className="max-h-27 shrink-0 overflow-y-auto px-4 pt-2 font-mono wrap-anywhere whitespace-pre-wrap">
          {shown(apply.message)}
          {apply.statement && `\n\nStatement: ${apply.statement}`}
        </FieldError>
      )}
      {apply?.state === 'undecided' && (
        <FieldError className="max-h-27 shrink-0 overflow-y-auto px-4 pt-2 wrap-anywhere">
          {shown(apply.outcome.message)} These changes may be made already, so they can be applied
          again only when the server has said that they are not.
        </FieldError>
      )}
      <div className="flex h-13 shrink-0 items-center gap-2 px-4">
        <span className="font-medium">{counted(count, 'staged change')}</span>
        <Button type="button" variant="link" onClick={() => setShowsSql(!showsSql)}>
          {showsSql ? 'Hide SQL' : 'Preview SQL'}
        </Button>
        <Button
          type="button"
          className="ml-auto"
          onClick={() =>
            isRunning
              ? void cancelUnseenWrite(useSession.getState, table.id)
              : discardStructureEdits(table.id)
          }
        >
          {isRunning ? 'Cancel' : 'Discard'}
        </Button>
        {apply?.state === 'undecided' ? (
          <Button
            type="button"
            variant="primary"
            onClick={() => void noteSave(table.id, checkOutcome(table))}
          >
            Check again
          </Button>
        ) : (
          <Button
            type="button"
            variant="primary"
            disabled={isRunning || isBlocked || plan.state !== 'ready'}
            title={isBlocked ? 'Accept the risks of the migration check first' : undefined}
            onClick={() =>
              plan.state === 'ready' && void noteSave(table.id, applyEdits(table, plan.plan))
            }
          >
            {isRunning ? 'Applying…' : 'Apply'}
          </Button>
        )}
      </div>
    </section>
  )
}
