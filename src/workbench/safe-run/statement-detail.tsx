/*
 * Shows one statement of a script with its full text and a body chosen by its status. A failed
 * step shows its error and notices, one that did not run shows the reason, and only a finished
 * step gets the table of changed rows. For that table the step is turned into a diff, which the
 * table, the row count and the unchanged switch share.
 */
import { TriangleAlert } from 'lucide-react'
import { useMemo, useState } from 'react'
import { SAFE_RUN_TOTAL_ROW_CAP, type SafeRunStep } from '../../shared/safe-run/safe-run-records'
import { cn } from '../ui/cn'
import { CodeBlock } from '../ui/code-block'
import { buildSafeRunDiff } from './build-safe-run-diff'
import { grouped } from './review-words'
import { useShownError } from '../store/presentation/use-shown-error'
import { SafeRunTable, UnchangedSwitch } from './safe-run-table'

/** One statement of a script: its text, and what it changed or why it did not. */
export function StatementDetail({ step }: { step: SafeRunStep }) {
  const { index, status, statement, error } = step
  const shown = useShownError()
  return (
    <section
      aria-label={`Statement ${index}`}
      className="flex min-h-0 min-w-0 flex-1 flex-col bg-background"
    >
      <div className="flex max-h-full shrink-0 flex-col gap-1.5 overflow-y-auto border-b border-line px-4 py-2.5">
        <div className="flex gap-4">
          <h3 className="shrink-0 text-12/4.5 text-fg-2">Statement {index}</h3>
          <CodeBlock className="max-h-18 flex-1 overflow-y-auto bg-transparent p-0 low:max-h-9">
            {statement}
          </CodeBlock>
        </div>
        {status === 'failed' && (
          <div role="alert" className="flex items-start gap-2 select-text">
            <TriangleAlert className="mt-0.5 text-danger" />
            <div className="min-w-0">
              <p className="font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap">
                {shown(error)}
              </p>
              <StepNotices step={step} />
              <p className="mt-1">This statement was rolled back. Nothing it did is kept.</p>
            </div>
          </div>
        )}
        {status === 'notRun' && (
          <p className="text-fg-2">Not run: an earlier statement failed, so the script stopped.</p>
        )}
      </div>
      {status === 'done' && <ChangedRows step={step} />}
    </section>
  )
}

function StepNotices({ step }: { step: SafeRunStep }) {
  const shown = useShownError()
  // Notices can repeat the same text, so their position is the key. Both the error box and the
  // changed rows use this.
  return step.notices.map((notice, place) => <p key={place}>Notice: {shown(notice)}</p>)
}

function ChangedRows({ step }: { step: SafeRunStep }) {
  const { index, affected, note, notices, beforeTruncated, afterTruncated } = step
  // Building the diff again is avoided as long as the step is the same object, for instance when
  // only the switch is toggled.
  const diff = useMemo(() => buildSafeRunDiff(step), [step])
  // Kept here rather than per script: the parent mounts a new detail for each statement, so the
  // choice does not carry over to the next one.
  const [showsUnchanged, setShowsUnchanged] = useState(false)
  // One cut side is enough, since the rows shown are then no longer all that the statement
  // touched.
  const isTruncated = beforeTruncated || afterTruncated
  // The reasons for an empty table are tested in order. A statement with 0 affected rows matched
  // nothing; one with 50 affected rows but none kept blames the limit if a side was cut. As the
  // limit is shared by the whole run, a small statement can end up without rows too.
  return (
    <>
      {(note !== null || notices.length > 0) && (
        <div className="max-h-24 shrink-0 overflow-y-auto border-b border-line px-4 py-2 text-12 text-fg-2 select-text">
          {note !== null && <p>{note}</p>}
          <StepNotices step={step} />
        </div>
      )}
      <SafeRunTable
        diff={diff}
        keyColumns={step.keyColumns}
        showsUnchanged={showsUnchanged}
        label={`Rows changed by statement ${index}`}
        empty={
          affected === 0
            ? 'The statement matched no rows.'
            : isTruncated
              ? 'No rows kept for this statement: the run keeps a limited number of rows.'
              : 'No rows to show for this statement.'
        }
      />
      <div className="flex shrink-0 flex-wrap gap-x-2 border-t border-line px-4 py-2 text-12 text-fg-2 low:py-1">
        {isTruncated && (
          <Remark>
            {`Showing ${grouped(diff.rows.length)} of ${grouped(affected)} rows (the run keeps up to ` +
              `${grouped(SAFE_RUN_TOTAL_ROW_CAP)} rows per side in total).`}
          </Remark>
        )}
        <UnchangedSwitch
          diff={diff}
          showsUnchanged={showsUnchanged}
          onToggle={() => setShowsUnchanged(!showsUnchanged)}
        />
        <Remark className="basis-full">
          BEFORE rows are as of this point in the script, after the statements above it.
        </Remark>
      </div>
    </>
  )
}

/** On one line, since a small window needs its room for the rows. */
function Remark({ children, className }: { children: string; className?: string }) {
  // The text is cut to the width, so the tooltip carries it in full. That is why children must be
  // a plain string.
  return (
    <p data-tooltip={children} className={cn('truncate', className)}>
      {children}
    </p>
  )
}
