import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'
import { countRows, describeExportProgress, useExportJob } from './use-export-job'

/** Shows how far the running export is, with a button to stop it. A narrow footer shows less, its tooltip all. */
export function ExportProgress() {
  const job = useExportJob((exports) => exports.job)
  const cancel = useExportJob((exports) => exports.cancel)
  if (!job) return null
  const progress = `Exporting ${job.format.toUpperCase()} · ${describeExportProgress(job)}`
  return (
    <div
      role="status"
      aria-live="polite"
      data-exporting=""
      data-tooltip={progress}
      className="mr-2 flex shrink-0 items-center gap-1.5 pl-1 text-12 text-fg-2 tabular-nums"
    >
      <Spinner className="shrink-0" />
      <span className="@max-[960px]/footer:sr-only">
        {job.cancelling ? 'Cancelling export…' : progress}
      </span>
      <span aria-hidden className="hidden @min-[700px]/footer:@max-[960px]/footer:inline">
        {job.cancelling ? 'Cancelling…' : countRows(job.rowCount)}
      </span>
      <Button
        type="button"
        size="xs"
        title="Cancel the export"
        disabled={job.cancelling}
        onClick={() => void cancel()}
      >
        Cancel
      </Button>
    </div>
  )
}
