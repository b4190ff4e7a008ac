/*
 * Reads the session's Safe Run, passes its SQL and error texts through the shown-secrets function,
 * and picks a view by phase. A running, failed or report-less rolled back run gets a bar of its
 * own. As soon as a report exists it is drawn too, by ScriptReview when it has steps and otherwise
 * by StatementReview, so a failed run with a report shows both the bar and the review. While the
 * phase is review, a timer asks the session to roll back at the report's expiry.
 */
import { TriangleAlert } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import { planSafeRunScript } from '../../shared/sql/plan-safe-run-script'
import { ReconnectButton, useMayReachAnother } from '../connections/reconnect-button'
import { MigrationCheckPanel } from '../editor/migrations/migration-check-panel'
import { NoticeList } from '../results/notice-list'
import { useShownError } from '../store/presentation/use-shown-error'
import { useShownSecrets } from '../store/presentation/use-shown-secrets'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { Spinner } from '../ui/spinner'
import { CloseButton, DecisionBar } from './review-parts'
import { statementsLabel } from './review-words'
import type { SafeRunState } from '../store/session/safe-run-state'
import { ScriptReview } from './script-review'
import { SqlLine } from './sql-text'
import { StatementReview } from './statement-review'

/** Shows a Safe Run in place of the tab's results, from its start until the user has seen the outcome. */
export function SafeRunPanel() {
  // Both hooks run before the early return, since React needs the same hook calls in each render,
  // with or without a run.
  const run = useShownRun()
  useRollBackInTime(run)
  if (!run) return null
  const { phase, report, error } = run
  return (
    <section
      aria-label="Safe Run review"
      className="@container/review flex min-h-0 flex-1 flex-col bg-background"
    >
      {phase === 'running' && <RunningBar run={run} />}
      {phase === 'failed' && <FailedBar run={run} />}
      {phase === 'rolledBack' && !report && (
        <DecisionBar buttons={<CloseButton />}>
          {error ?? 'Cancelled. Nothing was saved.'}
        </DecisionBar>
      )}
      {report?.steps ? (
        <ScriptReview run={run} report={report} steps={report.steps} />
      ) : (
        report && <StatementReview run={run} report={report} />
      )}
    </section>
  )
}

function useShownRun(): SafeRunState | null {
  const run = useSession((session) => session.safeRun)
  const shown = useShownSecrets(run?.tabId)
  return useMemo(() => {
    // The built-in String stands for a function that changes nothing. Returning the same run keeps
    // the report and step objects identical, so the diffs memoised on them further down are not
    // built again.
    if (!run || shown === String) return run
    const { sql, report, error } = run
    const withShown = <Part extends { statement: string }>(part: Part): Part => {
      return { ...part, statement: shown(part.statement) }
    }
    const steps = report?.steps?.map((step) => {
      return { ...withShown(step), error: step.error && shown(step.error) }
    })
    // Missing parts stay missing: steps is added only when the report had it, because the panel
    // tells a script from a single statement by that field.
    return {
      ...run,
      sql: shown(sql),
      error: error && shown(error),
      report: report && { ...withShown(report), ...(steps && { steps }) },
    }
  }, [run, shown])
}

/** Rolls the run back when its time is over. This is tried once for each run: if it is refused, the user decides. */
function useRollBackInTime(run: SafeRunState | null): void {
  const expired = useRef<number>(undefined)
  const token = run?.token
  // Outside the review phase this is undefined, so starting a commit, an undo or a rollback clears
  // the timer.
  const until = run?.phase === 'review' ? run.report?.expiresAt : undefined
  useEffect(() => {
    // If the rollback is refused and the run returns to review, the stored token matches and no
    // second timer starts. Without it an expiry in the past would fire again and again.
    if (until === undefined || expired.current === token) return
    // With an expiry 6,000 ms ahead the timer waits that long; a time already past gives a
    // negative delay, which fires as soon as possible. The token is stored before the rollback is
    // requested, so the attempt counts even when it fails.
    const timer = setTimeout(() => {
      expired.current = token
      void useSession.getState().rollbackSafeRun('timeout')
    }, until - Date.now())
    return () => clearTimeout(timer)
  }, [token, until])
}

function RunningBar({ run: { sql } }: { run: SafeRunState }) {
  const plan = planSafeRunScript(sql)
  // SQL that cannot be planned as a script counts as one statement and gets the wording without a
  // number.
  const count = plan.ok ? plan.statements.length : 1
  return (
    <div className="flex items-start gap-3 border-b border-line bg-surface px-4 py-3">
      <Spinner className="mt-0.5" />
      <div className="min-w-0 flex-1">
        <p role="status">
          {count > 1
            ? `Running ${statementsLabel(count)} inside one transaction. Nothing is saved yet.`
            : 'Running inside a transaction. Nothing is saved yet.'}
        </p>
        <SqlLine sql={sql} className="mt-1" />
      </div>
      <Button type="button" onClick={() => void useSession.getState().rollbackSafeRun()}>
        Cancel
      </Button>
    </div>
  )
}

function FailedBar({ run }: { run: SafeRunState }) {
  // When the outcome is unknown the heading says so, because the statements may have been saved.
  // This bar brings its own close button, which is why the review footers leave theirs out in the
  // failed phase.
  const { error, errorCode, notices, sql, outcomeUnknown } = run
  const shown = useShownError()
  const mayReachAnother = useMayReachAnother(errorCode)
  return (
    <div
      role="alert"
      className="flex shrink-0 items-start gap-3 border-b border-line bg-surface px-4 py-3"
    >
      <TriangleAlert className="mt-0.5 text-danger" />
      <div className="min-w-0 flex-1 select-text">
        <h2 className="font-semibold">
          {outcomeUnknown ? 'Outcome unknown' : 'Safe Run did not finish'}
        </h2>
        <div className="mt-0.5 max-h-32 overflow-y-auto">
          <p className="wrap-anywhere whitespace-pre-wrap">{shown(error)}</p>
          <NoticeList notices={notices} />
        </div>
        <SqlLine sql={sql} className="mt-1.5 text-fg-2" />
        <MigrationCheckPanel sql={sql} className="mt-2" />
      </div>
      {mayReachAnother && <ReconnectButton />}
      <CloseButton />
    </div>
  )
}
