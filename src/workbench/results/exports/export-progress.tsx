import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'
import { describeExportProgress, useExportJob } from './use-export-job'

/** How far the running export is, and the way to stop it. */
export function ExportProgress() {
  const job = useExportJob((exports) => exports.job)
  const cancel = useExportJob((exports) => exports.cancel)
  return (
    <div role="status" aria-live="polite" className="contents">
      {job && (
        <span className="mr-2 flex min-w-0 items-center gap-1.5 pl-1 text-12 text-fg-2 tabular-nums">
          <Spinner className="shrink-0" />
          <span className="min-w-0 truncate">
            {job.cancelling
              ? 'Cancelling export…'
              : `Exporting ${job.format.toUpperCase()} · ${describeExportProgress(job)}`}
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
        </span>
      )}
    </div>
  )
}
