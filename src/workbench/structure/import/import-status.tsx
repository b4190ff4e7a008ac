/*
 * Turns the state of an import run into what the user sees: nothing while idle, a progress bar
 * while running, and otherwise a notice whose tone and wording fit the outcome. The run is passed
 * in, and nothing here changes it. Messages pass through the function from useShownError before
 * they are displayed, and a failing sample is masked while presenting. `isScript` decides whether
 * the texts speak of statements or rows and how left-out items are explained.
 */
import type { ReactNode } from 'react'
import type { ImportProgress } from '../../../shared/imports/import-job'
import { plural } from '../../../shared/plural'
import { CodeBlock } from '../../ui/code-block'
import { Notice } from '../../ui/notice'
import { Spinner } from '../../ui/spinner'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useShownError } from '../../store/presentation/use-shown-error'
import type { ImportRun } from './use-import-run'

/** How far the import is, or what came of it. */
export function ImportStatus({ run, isScript }: { run: ImportRun; isScript: boolean }): ReactNode {
  // Both hooks stand before the switch because React needs the same hooks in the same order on
  // every render, whatever the state.
  const shown = useShownError()
  const presenting = usePresenting()
  switch (run.state) {
    case 'idle':
      return null
    case 'refused':
      return <Notice tone="danger">{shown(run.message)}</Notice>
    case 'running':
      return <Progress progress={run.progress} isCancelling={run.isCancelling} />
    case 'done': {
      const { rows, statements, leftOut, numbering } = run
      // Numbering that is behind warns for scripts too, while left-out items warn only for files
      // of rows. A script that skipped one SET therefore gets the plain tone but still lists the
      // setting.
      const isWarning = numbering?.isBehind || (leftOut.length > 0 && !isScript)
      return (
        <Notice tone={isWarning ? 'warning' : undefined}>
          {statements === undefined
            ? `Imported ${rows.toLocaleString()} ${plural(rows, 'row')}.`
            : `Imported ${statements.toLocaleString()} ${plural(statements, 'statement')}.`}
          {leftOut.length > 0 &&
            (isScript
              ? ` Left out was what this server does not know: SET ${leftOut.join(', SET ')}.`
              : ` Left out was what first occurs further down in the file: ${leftOut.join(', ')}.`)}
          {numbering && ` ${shown(numbering.message)}`}
        </Notice>
      )
    }
    case 'cancelled':
      return (
        <Notice>
          Cancelled after {run.rowsRead.toLocaleString()} {plural(run.rowsRead, 'row')} read.
          Nothing was imported.
        </Notice>
      )
    case 'failed': {
      // For a script, `row` carries the number of the statement. It is compared with undefined, so
      // a zero would still be shown.
      const { message, row, sample } = run.error
      const what = isScript ? 'statement' : 'row'
      const place = row === undefined ? '' : ` at ${what} ${row.toLocaleString()}`
      // Unlike the message, the sample is replaced as a whole by dots while presenting.
      return (
        <Notice tone="danger">
          <strong>Import failed{place}. Nothing was imported.</strong>
          <p className="whitespace-pre-wrap">{shown(message)}</p>
          {sample !== undefined && (
            <CodeBlock className="mt-1.5">{presenting ? '•••' : sample}</CodeBlock>
          )}
        </Notice>
      )
    }
    // Failed and cancelled runs say that nothing was imported; this state must not, since the
    // outcome is open and a second import could store the rows twice.
    case 'unknown':
      return (
        <Notice tone="warning">
          <strong>The import may have been saved.</strong> Look whether it is there before you
          import the file again.
          <p className="whitespace-pre-wrap">{shown(run.message)}</p>
        </Notice>
      )
  }
}

/**
 * Cancelling takes precedence over the counts in the text, while the bar keeps its value. Until
 * the first progress arrives the bar stands at 0 and the text says that the import is starting.
 */
function Progress({
  progress,
  isCancelling,
}: {
  progress: ImportProgress | undefined
  isCancelling: boolean
}) {
  const percent = percentOf(progress)
  return (
    <div className="flex flex-col gap-2 text-12 text-fg-2 tabular-nums">
      <progress
        aria-label="File read"
        className="h-1 w-full appearance-none overflow-hidden rounded-pill bg-control [&::-webkit-progress-bar]:bg-transparent [&::-webkit-progress-value]:bg-accent"
        value={percent}
        max={100}
      />
      <p role="status" className="flex items-center gap-1.5">
        <Spinner />
        {isCancelling
          ? 'Cancelling import…'
          : progress
            ? `${progress.rowsRead.toLocaleString()} rows read · ${progress.rowsImported.toLocaleString()} inserted · ${percent}%`
            : 'starting…'}
      </p>
    </div>
  )
}

/**
 * Returns a whole number from 0 to 100. A total of zero bytes is caught first, as the division
 * would give NaN or Infinity. 1050 of 1000 bytes would be 105 and is capped at 100; 995 of 1000 is
 * rounded up to 100, so a full bar does not prove that reading has ended.
 */
function percentOf(progress: ImportProgress | undefined): number {
  if (!progress || progress.totalBytes === 0) return 0
  return Math.min(100, Math.round((progress.bytesRead / progress.totalBytes) * 100))
}
