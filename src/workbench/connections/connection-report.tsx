// Shows the result of a connection test, step by step, and what to do about a step that failed.

import { Check, Minus, X } from 'lucide-react'
import type { ConnectStageSchema } from '../../shared/connections/connect-test'
import { formatDuration } from '../base/format-duration'
import { cn } from '../ui/cn'
import { Notice } from '../ui/notice'
import { Spinner } from '../ui/spinner'
import { ConnectionProblem } from './connection-problem'
import { diagnosedElementId } from './diagnosed-element-id'
import { focusElement } from './focus-field'
import { isOfTest, useConnectionEditor, type ConnectionReport } from './use-connection-editor'

/**
 * Draws nothing until there is an attempt or a report. During an attempt without a report only the
 * heading with the spinner is shown; once there is a report, its outcome takes the place of the
 * spinner.
 */
export function ConnectionReportPanel() {
  const activity = useConnectionEditor((editor) => editor.activity)
  const report = useConnectionEditor((editor) => editor.report)
  // Connecting counts as well as testing, since both lead to a report here.
  const isTrying = activity === 'testing' || activity === 'connecting'
  if (!isTrying && !report) return null
  // The heading speaks of a test, so it is left out for a report that isOfTest turns down; the
  // outcome below is shown for either kind.
  return (
    <section
      data-report=""
      aria-label="Connection test"
      aria-busy={isTrying}
      className={cn('shrink-0', AT_THE_FOOT)}
    >
      {(!report || isOfTest(report)) && (
        <header className="mb-2 flex h-6.5 items-center justify-between">
          <h2 className="font-semibold">Connection test</h2>
          <span role="status" className="flex items-center gap-1.5 text-fg-2 tabular-nums">
            {report ? outcomeOf(report) : <Trying />}
          </span>
        </header>
      )}
      {report && <Outcome report={report} />}
    </section>
  )
}

// In a narrow window it stays in view above the buttons, wherever the form is scrolled to.
const AT_THE_FOOT = cn(
  '@max-[1039px]:sticky @max-[1039px]:-bottom-5 @max-[1039px]:order-1 @max-[1039px]:self-stretch',
  '@max-[1039px]:-mx-8 @max-[1039px]:mt-auto @max-[1039px]:-mb-5 @max-[1039px]:max-h-62',
  '@max-[1039px]:overflow-auto @max-[1039px]:px-4 @max-[1039px]:py-2',
  '@max-[1039px]:border-t @max-[1039px]:border-line @max-[1039px]:bg-background',
)

function Trying() {
  return (
    <>
      <Spinner /> Connecting…
    </>
  )
}

/**
 * Gives 'Connected in' or 'Failed after' with the time, or the bare word if no time was measured.
 * A time of 0 still counts as measured.
 */
function outcomeOf({ ok, ms }: ConnectionReport): string {
  const word = ok ? 'Connected' : 'Failed'
  return ms === undefined ? word : `${word} ${ok ? 'in' : 'after'} ${formatDuration(ms)}`
}

function Outcome({ report }: { report: ConnectionReport }) {
  // The form is the one kept in the report, so the engine's wording and the element to focus fit
  // what was tried.
  const { ok, message, stages = [], diagnosis, warning, form } = report
  // A diagnosis goes before a warning. The tone follows ok and not which of the two it was.
  const problem = diagnosis ?? warning
  // The message has two places: below the steps after a success, and in a notice after a failure
  // that has no diagnosis. With a diagnosis it is left out, as the problem box explains the
  // failure. In a narrow window the steps and the problem stand side by side, which keeps the
  // panel low.
  return (
    <div className="grid items-start gap-4 @max-[1039px]:auto-cols-[minmax(0,2fr)] @max-[1039px]:grid-flow-col @max-[1039px]:grid-cols-1">
      {stages.length > 0 && (
        <div className="min-w-0">
          <ol>
            {stages.map((stage) => (
              <Stage key={stage.id} {...stage} />
            ))}
          </ol>
          {ok && <p className="mt-3 text-fg-2">{message}</p>}
        </div>
      )}
      {problem && (
        <ConnectionProblem
          diagnosis={problem}
          engine={form.engine}
          stages={stages}
          tone={ok ? 'warning' : 'danger'}
          onFocusField={() => focusElement(diagnosedElementId(problem, form))}
        />
      )}
      {!ok && !diagnosis && <Notice tone="danger">{message}</Notice>}
    </div>
  )
}

/**
 * One icon for each status of a step. The labels matter because the status is not written out
 * anywhere else in the row.
 */
const ICONS = {
  ok: <Check aria-label="Done" className="text-success" />,
  failed: <X aria-label="Failed" className="text-danger" />,
  skipped: <Minus aria-label="Not tried" />,
}

function Stage({ label, status, ms, note }: ConnectStageSchema) {
  // A long note is cut off to keep the row at one line, and its title holds the full text. The
  // time is compared with undefined, so a step that took 0 ms still shows it.
  return (
    <li
      className={cn(
        'flex h-7 items-center gap-2 border-t border-line-soft last:border-b',
        status === 'skipped' && 'text-fg-3',
      )}
    >
      {ICONS[status]}
      <span className={cn('shrink-0', status === 'failed' && 'font-semibold')}>{label}</span>
      <span title={note} className="min-w-0 flex-1 truncate font-mono text-11 text-fg-2">
        {note}
      </span>
      {ms !== undefined && (
        <span className="shrink-0 text-12 text-fg-2 tabular-nums">{formatDuration(ms)}</span>
      )}
    </li>
  )
}
