/*
 * Shows the result of a script as a header with totals, a list of statements beside the detail of
 * one of them, and a footer with the decision. The selection is local state, while the phase, the
 * kind of finishing and the report come from the run, and each button only calls a session action.
 * Those actions change the run, which comes back through the props and switches the texts and
 * buttons. While the run is in review the user can undo the last statement, roll back everything,
 * or commit all or only the part before a failure.
 */
import { Check, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { plural } from '../../shared/plural'
import type { SafeRunReport, SafeRunStep } from '../../shared/safe-run/safe-run-records'
import { useSession } from '../store/use-session'
import { cn } from '../ui/cn'
import { Spinner } from '../ui/spinner'
import {
  CancelCommitButton,
  CloseButton,
  Count,
  DecisionBar,
  DecisionButton,
  Outcome,
  ReviewHead,
  WaitingNote,
} from './review-parts'
import {
  countLabel,
  pendingStatementCount,
  rowsLabel,
  safeRunThreshold,
  safeRunWarning,
  statementsLabel,
} from './review-words'
import type { SafeRunState } from '../store/session/safe-run-state'
import { StatementDetail } from './statement-detail'
import { StatementList } from './statement-list'

interface ReviewProps {
  run: SafeRunState
  report: SafeRunReport
}

/** What each statement of a script did, and the decision about all of them, or those that succeeded. */
export function ScriptReview({ run, report, steps }: ReviewProps & { steps: SafeRunStep[] }) {
  const [picked, setPicked] = useState<number>()
  // The pick is stored as a step's index, not its place in the array. If no step has that index,
  // the failed statement is chosen, then the first. An empty list selects nothing and draws no
  // detail.
  const selected =
    steps.find(({ index }) => index === picked) ??
    steps.find(({ status }) => status === 'failed') ??
    steps[0]
  // The detail's key joins index and status, so picking another statement, or a change of its
  // status, mounts it afresh and its unchanged rows are hidden again.
  return (
    <>
      <ScriptHeader run={run} report={report} steps={steps} />
      <div className="flex min-h-0 flex-1 flex-col low:flex-row">
        <StatementList steps={steps} selected={selected?.index} onPick={setPicked} />
        {selected && (
          <StatementDetail key={`${selected.index} ${selected.status}`} step={selected} />
        )}
      </div>
      <Footer run={run} report={report} />
    </>
  )
}

function ScriptHeader({ run, report, steps }: ReviewProps & { steps: SafeRunStep[] }) {
  const { affected, affectedExact, failedAt } = report
  const threshold = useSession((session) => safeRunThreshold(session.settings))
  // The planner estimate is passed as null, as the header has only the script's total and no
  // estimate to compare it with.
  const { messages } = safeRunWarning(affected, null, threshold, affectedExact)
  // A failed statement colours the status as danger only while it is still to be decided on. Once
  // the earlier statements are committed or all is rolled back, the calm colour returns.
  const hasFailed = run.phase === 'failed' || (run.phase === 'review' && failedAt != null)
  const rows = rowsLabel(affected, affectedExact)
  return (
    <ReviewHead
      run={run}
      report={report}
      caption={`Safe Run · ${statementsLabel(steps.length)} · ${rows} changed in total`}
      figure={
        <>
          <Count>{countLabel(affected, affectedExact)}</Count>
          {plural(affected, 'row')} changed in total
          <span className={cn('ml-2 text-13', hasFailed ? 'text-danger-text' : 'text-fg-2')}>
            {statusOf(run, report)}
          </span>
        </>
      }
      alerts={run.notice === null ? messages : [...messages, run.notice]}
    />
  )
}

/**
 * With failedAt 3 the text is "Failed at statement 3" in review and "Committed statements before
 * 3" after a partial commit.
 */
function statusOf({ phase, outcomeUnknown, finishing }: SafeRunState, report: SafeRunReport) {
  const { failedAt } = report
  switch (phase) {
    case 'committed':
      return failedAt ? `Committed statements before ${failedAt}` : 'Committed'
    case 'rolledBack':
      return 'Rolled back'
    case 'failed':
      return outcomeUnknown ? 'Outcome unknown' : 'Did not finish'
    case 'finishing':
      if (finishing === 'undo') return 'Undoing…'
      // Both the full and the partial commit end up here, as undo and rollback have been dealt
      // with.
      return finishing === 'rollback' ? 'Rolling back…' : 'Committing…'
    case 'running':
    case 'review':
      return failedAt ? `Failed at statement ${failedAt}` : 'Review'
  }
}

function Footer({ run, report }: ReviewProps) {
  const { affected, affectedExact, failedAt } = report
  const { phase } = run
  const rows = rowsLabel(affected, affectedExact)
  // Counts the statements still pending rather than all steps, so that the outcome after a partial
  // commit names only what was kept.
  const statements = statementsLabel(pendingStatementCount(report))
  // The decision buttons stay in place while finishing, so that they can show progress and offer
  // to cancel a commit. In the failed phase there are none, since the panel's bar above already
  // has a close button.
  return (
    <DecisionBar
      buttons={
        phase === 'review' || phase === 'finishing' ? (
          <Decisions run={run} report={report} />
        ) : (
          phase !== 'failed' && <CloseButton />
        )
      }
    >
      {phase === 'review' && failedAt != null && (
        <span>Statement {failedAt} failed and was rolled back. Nothing is saved yet.</span>
      )}
      {phase === 'review' && <WaitingNote report={report} />}
      <Outcome run={run} committed={`${statements}, ${rows}`} />
    </DecisionBar>
  )
}

function Decisions({ run, report }: ReviewProps) {
  // The actions are read without subscribing, so only the two selectors below cause renders from
  // the store.
  const session = useSession.getState()
  // The limit itself is not large: with a threshold of 100, 100 affected rows keep the normal
  // button and 101 turn it destructive.
  const isLarge = useSession(({ settings }) => report.affected > safeRunThreshold(settings))
  // Focus is taken only in the active tab, so a run that ends in the background does not pull the
  // keyboard away from other work. It goes to the rollback button, never to a commit.
  const isInFront = useSession(({ activeTabId }) => activeTabId === run.tabId)
  const { affected, affectedExact, failedAt } = report
  const rows = rowsLabel(affected, affectedExact)
  const pending = pendingStatementCount(report)
  const isBusy = run.phase === 'finishing'
  // While either commit is under way, the rollback button gives way to one that cancels the
  // commit.
  const isCommitting = run.finishing === 'commit' || run.finishing === 'commitPartial'
  return (
    <>
      <DecisionButton
        isBusy={isBusy}
        disabled={pending === 0}
        title="Roll back the last statement that ran and keep the earlier ones"
        onClick={() => void session.undoSafeRun()}
      >
        <Undo2 />
        <span className="@max-[460px]/review:sr-only">Undo last statement</span>
      </DecisionButton>
      {isCommitting ? (
        <CancelCommitButton tabId={run.tabId} />
      ) : (
        <DecisionButton
          autoFocus={isInFront && run.takesFocus}
          isBusy={isBusy}
          onClick={() => void session.rollbackSafeRun()}
        >
          Roll back all
        </DecisionButton>
      )}
      {failedAt == null ? (
        <DecisionButton
          variant={isLarge ? 'destructive' : 'primary'}
          isBusy={isBusy}
          onClick={() => void session.commitSafeRun()}
        >
          {isCommitting ? <Spinner /> : <Check />}
          Commit all · {rows}
        </DecisionButton>
      ) : (
        <DecisionButton
          variant={isLarge ? 'destructive' : 'secondary'}
          data-runs=""
          isBusy={isBusy}
          title={
            `Save only the ${statementsLabel(pending)} still pending. Statement ${failedAt}, ` +
            'the ones after it, and any you undid are not saved.'
          }
          onClick={() => void session.commitSafeRunPartial()}
        >
          {isCommitting ? <Spinner /> : <Check />}
          Commit only {statementsLabel(pending)} · {rows}
        </DecisionButton>
      )}
    </>
  )
}
