// What the review of one statement and that of a script have in common: the head with its figure, the
// time that is left, the warnings, and the bar in which the user decides.

import { Check, ShieldCheck, TriangleAlert } from 'lucide-react'
import { useEffect, useRef, useState, type ComponentProps, type ReactNode } from 'react'
import type { SafeRunReport } from '../../shared/safe-run/safe-run-records'
import { cancelUnseenWrite } from '../store/edits/cancel-unseen-write'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { takeIdleFocus } from '../ui/focus-work'
import { shortcut } from '../ui/shortcut'
import { formatCountdown, rolledBackText } from './review-words'
import {
  SAFE_RUN_BLOCKED_NOTE,
  safeRunPending,
  type SafeRunState,
} from '../store/session/safe-run-state'
import { useWaitingSessions } from './waiting-sessions'

const TICK_MS = 500
const SOON_MS = 30_000

export interface ReviewHeadProps {
  run: SafeRunState
  report: SafeRunReport
  caption: string
  figure: ReactNode
  children?: ReactNode // below the figure
  facts?: ReactNode
  alerts: readonly string[]
}

export function ReviewHead(props: ReviewHeadProps) {
  const { run, report, caption, figure, children, facts, alerts } = props
  return (
    <header className="relative flex shrink-0 flex-col gap-2 border-b border-line bg-surface px-4 pt-3 pb-3.5">
      {/* Flashes each time another statement is refused because of this review. */}
      {run.nudge > 0 && (
        <span
          key={run.nudge}
          className="pointer-events-none absolute inset-0 animate-nudge outline-2 -outline-offset-2 outline-warning outline-solid"
        />
      )}
      <div className="flex flex-wrap items-center gap-x-8 gap-y-2 @max-[460px]/review:gap-x-4">
        <div className="max-w-full min-w-0 grow overflow-hidden whitespace-nowrap">
          <p className="flex items-center gap-1.5 text-12 text-fg-2">
            <ShieldCheck className="text-accent" />
            <span className="truncate">{caption}</span>
          </p>
          <h2 className="mt-1 flex items-baseline gap-2 text-15/8">{figure}</h2>
        </div>
        <dl className="flex gap-7">
          {facts}
          {run.phase === 'review' && <TimeLeft until={report.expiresAt} />}
        </dl>
      </div>
      {(children !== undefined || safeRunPending(run)) && (
        <div className="flex flex-col gap-1">
          {children}
          {run.nudge > 0 && safeRunPending(run) && (
            <p role="status" className="text-warning-text">
              {SAFE_RUN_BLOCKED_NOTE}
            </p>
          )}
          {safeRunPending(run) && (
            <p className="text-12 text-fg-2">
              {report.nested
                ? 'Inside your open transaction (a savepoint). Commit keeps it in that transaction; it is saved to the database when you commit the transaction.'
                : 'Nothing is saved yet. Until you decide, the changed rows are locked for everybody, and your other statements wait.'}
            </p>
          )}
        </div>
      )}
      {alerts.length > 0 && (
        <div
          role="alert"
          className="flex items-start gap-2 rounded-sm bg-box-warning px-2.5 py-2 text-12/4.5 select-text"
        >
          <TriangleAlert className="mt-0.5 text-warning-text" />
          <div>
            {alerts.map((alert) => (
              <p key={alert}>{alert}</p>
            ))}
          </div>
        </div>
      )}
    </header>
  )
}

export function Count({ children }: { children: string }) {
  return <b className="text-28 font-semibold tracking-[-0.02em] tabular-nums">{children}</b>
}

export function Fact({
  label,
  className,
  children,
}: {
  label: string
  className?: string | false
  children: string
}) {
  return (
    <div>
      <dt className="text-12 text-fg-2">{label}</dt>
      <dd className={cn('mt-0.5 font-mono font-semibold tabular-nums', className)}>{children}</dd>
    </div>
  )
}

function TimeLeft({ until }: { until: number }) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [])
  const left = until - now
  return (
    <Fact label="Rolls back in" className={left < SOON_MS && 'text-warning-text'}>
      {formatCountdown(left)}
    </Fact>
  )
}

/** The bar below a review, with information on the left and the buttons on the right. */
export function DecisionBar({ children, buttons }: { children: ReactNode; buttons: ReactNode }) {
  return (
    <footer className="flex min-h-13 shrink-0 flex-wrap items-center justify-end gap-x-4 gap-y-2 border-t border-line bg-surface px-4 py-2 not-has-[span,button]:hidden">
      <div className="flex flex-1 basis-60 flex-wrap items-center gap-x-2 text-fg-2">
        {children}
      </div>
      <div className="flex min-w-0 flex-wrap items-center justify-end gap-2">{buttons}</div>
    </footer>
  )
}

/**
 * A button that keeps the focus while a decision is carried out, during which the store takes no other. A
 * disabled button would pass it to the editor, where the next Enter replaces the selected script.
 */
export function DecisionButton({
  isBusy,
  ...button
}: ComponentProps<typeof Button> & { isBusy: boolean }) {
  return (
    <Button
      type="button"
      aria-disabled={isBusy}
      className="aria-disabled:pointer-events-none aria-disabled:opacity-40"
      {...button}
    />
  )
}

/** Stands in place of "Roll back" while a COMMIT is under way, which may wait for another session or a standby. */
export function CancelCommitButton({ tabId }: { tabId: string }) {
  return (
    <Button
      type="button"
      title={`Cancel the commit (${shortcut('cancelQuery')})`}
      onClick={() => void cancelUnseenWrite(useSession.getState, tabId)}
    >
      Cancel commit
    </Button>
  )
}

/** Closes the review. The outcome stays in sight until the user presses this button. */
export function CloseButton() {
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // Takes the focus that the pressed button has left behind, unless the user has gone on elsewhere.
    takeIdleFocus(button.current, { isQuestion: true })
  }, [])
  function close() {
    void useSession.getState().dismissSafeRun()
    const { editorHidden, showEditor } = useWorkbench.getState()
    if (!editorHidden) showEditor() // and give it the focus
  }
  return (
    <Button ref={button} type="button" onClick={close}>
      Close
    </Button>
  )
}

export function Outcome({ run, committed }: { run: SafeRunState; committed: string }) {
  if (run.phase === 'rolledBack') return <span>{rolledBackText(run)}</span>
  if (run.phase !== 'committed') return null
  return (
    <>
      <span className="flex items-center gap-1.5">
        <Check className="text-success-text" />
        Committed {committed}.
      </span>
      {run.report?.nested && <span>Saved when you commit your open transaction.</span>}
    </>
  )
}

/** Says who waits for the rows that are held, or nothing while nobody does. */
export function WaitingNote({ report: { pid } }: { report: SafeRunReport }) {
  const text = useWaitingSessions(pid)
  if (text === undefined) return null
  return (
    <span className="flex items-center gap-1.5 text-warning-text">
      <TriangleAlert />
      {text}
    </span>
  )
}
