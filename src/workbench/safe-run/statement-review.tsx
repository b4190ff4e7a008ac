/*
 * Shows the result of a single statement: a header with the row count, estimate and duration, then
 * any notice and note, the changed rows, and a footer with the decision. One diff is built from
 * the report and shared by the table, the unchanged switch and the footer's counts. The buttons
 * call session actions, and the run's phase that comes back through the props decides the wording
 * and which buttons remain. The phases are handled much as for a script, but there is no undo and
 * no partial commit.
 */
import { Check } from 'lucide-react'
import { useMemo, useState, type ReactNode } from 'react'
import { plural } from '../../shared/plural'
import type { SafeRunReport } from '../../shared/safe-run/safe-run-records'
import { useSession } from '../store/use-session'
import { Spinner } from '../ui/spinner'
import { buildSafeRunDiff, overwritesRows, type SafeRunDiff } from './build-safe-run-diff'
import {
  CancelCommitButton,
  CloseButton,
  Count,
  DecisionBar,
  DecisionButton,
  Fact,
  Outcome,
  ReviewHead,
  WaitingNote,
} from './review-parts'
import {
  countLabel,
  grouped,
  pairingCaption,
  rowsLabel,
  safeRunThreshold,
  safeRunWarning,
  VERB,
} from './review-words'
import type { SafeRunState } from '../store/session/safe-run-state'
import { SafeRunTable, UnchangedSwitch } from './safe-run-table'
import { SqlLine } from './sql-text'

interface ReviewProps {
  run: SafeRunState
  report: SafeRunReport
}

/** What one statement did, and the decision about it. */
export function StatementReview({ run, report }: ReviewProps) {
  // Depends on the report alone, so phase changes that keep the same report object do not rebuild
  // the rows.
  const diff = useMemo(() => buildSafeRunDiff(report), [report])
  // Held here because the table and the switch in the footer, which are siblings, both need it.
  const [showsUnchanged, setShowsUnchanged] = useState(false)
  return (
    <>
      <ReviewHeader run={run} report={report} />
      {run.notice !== null && (
        <p role="alert" className="shrink-0 bg-box-warning px-4 py-2 text-12 select-text">
          {run.notice}
        </p>
      )}
      {report.note !== null && (
        <p className="shrink-0 border-b border-line px-4 py-2 text-12 text-fg-2 select-text">
          {report.note}
        </p>
      )}
      <SafeRunTable
        diff={diff}
        keyColumns={report.keyColumns}
        showsUnchanged={showsUnchanged}
        label="Rows changed by the statement"
        empty={
          report.affected === 0
            ? 'The statement matched no rows.'
            : 'No rows to show for this statement.'
        }
      />
      <Footer run={run} report={report} diff={diff}>
        <UnchangedSwitch
          diff={diff}
          showsUnchanged={showsUnchanged}
          onToggle={() => setShowsUnchanged(!showsUnchanged)}
        />
      </Footer>
    </>
  )
}

function ReviewHeader({ run, report }: ReviewProps) {
  const { kind, affected, affectedExact, estimateRows, durationMs, statement } = report
  const threshold = useSession((session) => safeRunThreshold(session.settings))
  // Unlike the script header, this passes the planner's estimate, so the warnings can take it into
  // account as well as the threshold.
  const { messages } = safeRunWarning(affected, estimateRows, threshold, affectedExact)
  // The figure is a sentence built from count, outcome and verb. A statement that may overwrite
  // existing rows reads "inserted or updated" in place of the verb for its kind. An estimate of
  // 12.4 is rounded to 12 and marked with "~", and a missing one reads "n/a".
  return (
    <ReviewHead
      run={run}
      report={report}
      caption={`Safe Run · ${VERB[kind].noun}`}
      figure={
        <>
          <Count>{countLabel(affected, affectedExact)}</Count>
          {plural(affected, 'row')} {outcomeOf(run, affected === 1)}{' '}
          {overwritesRows(report) ? 'inserted or updated' : VERB[kind].verb}
        </>
      }
      facts={
        <>
          <Fact label="Planner estimate">
            {estimateRows === null ? 'n/a' : `~${rowsLabel(Math.round(estimateRows))}`}
          </Fact>
          <Fact label="Ran in">{`${Math.round(durationMs)} ms`}</Fact>
        </>
      }
      alerts={messages}
    >
      <SqlLine sql={statement} />
    </ReviewHead>
  )
}

/** Returns the verb after the number of rows, which must agree with what was decided: "will be" or "were". */
function outcomeOf({ phase, outcomeUnknown }: SafeRunState, isOne: boolean): string {
  // The number comes from the affected rows: 1 gives "was", while 0 and 2 give "were".
  const were = isOne ? 'was' : 'were'
  switch (phase) {
    case 'running':
    case 'review':
    case 'finishing':
      return 'will be'
    case 'committed':
      return were
    case 'rolledBack':
      return `${were} not`
    case 'failed':
      // Without a known outcome neither "were" nor "were not" can be claimed.
      return outcomeUnknown ? 'may have been' : `${were} not`
  }
}

function Footer({
  run,
  report,
  diff,
  children,
}: ReviewProps & { diff: SafeRunDiff; children: ReactNode }) {
  const { commitSafeRun, rollbackSafeRun } = useSession.getState()
  // Strictly above the threshold, as in the script review, so a count equal to it keeps the
  // primary button.
  const isLarge = useSession(({ settings }) => report.affected > safeRunThreshold(settings))
  // Together with takesFocus this puts the focus on the rollback button, so pressing Enter right
  // after the review opens does not save anything. A run in a background tab takes no focus.
  const isInFront = useSession((session) => session.activeTabId === run.tabId)
  const { phase, finishing } = run
  // A nested run sits inside a transaction that the user has open. Its commit keeps the change
  // there, and the button's title says so.
  const { affected, affectedExact, nested } = report
  const rows = rowsLabel(affected, affectedExact)
  const caption = pairingCaption(report, diff)
  // While finishing, the buttons stay but are busy. During a commit the rollback button is
  // replaced by one that cancels the commit; during a rollback it remains.
  const isBusy = phase === 'finishing'
  // The note on missing rows compares the whole diff with the affected count, so rows hidden by
  // the switch do not trigger it: 500 rows in the diff for 1200 affected do. In the failed phase
  // no button is drawn, since the panel's own bar has the close button.
  return (
    <DecisionBar
      buttons={
        phase === 'review' || isBusy ? (
          <>
            {finishing === 'commit' ? (
              <CancelCommitButton tabId={run.tabId} />
            ) : (
              <DecisionButton
                autoFocus={isInFront && run.takesFocus}
                isBusy={isBusy}
                onClick={() => void rollbackSafeRun()}
              >
                Roll back
              </DecisionButton>
            )}
            <DecisionButton
              variant={isLarge ? 'destructive' : 'primary'}
              isBusy={isBusy}
              title={nested ? 'Keep the change in your open transaction' : undefined}
              onClick={() => void commitSafeRun()}
            >
              {finishing === 'commit' ? <Spinner /> : <Check />}
              Commit {rows}
            </DecisionButton>
          </>
        ) : (
          phase !== 'failed' && <CloseButton />
        )
      }
    >
      {diff.rows.length < affected && (
        <span>
          Showing {grouped(diff.rows.length)} of {grouped(affected)} rows.
        </span>
      )}
      {children}
      {caption !== null && <span>{caption}</span>}
      {phase === 'review' && <WaitingNote report={report} />}
      <Outcome run={run} committed={rows} />
    </DecisionBar>
  )
}
