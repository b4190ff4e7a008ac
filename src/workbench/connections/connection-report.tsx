// How far the way to the server is open, step by step, and what to do where it is not.

import { Check, Minus, X } from 'lucide-react'
import type { ConnectStageSchema } from '../../shared/connections/connect-test'
import { formatDuration } from '../results/format-duration'
import { cn } from '../ui/cn'
import { Notice } from '../ui/notice'
import { Spinner } from '../ui/spinner'
import { ConnectionProblem } from './connection-problem'
import type { DiagnosisField } from './field-element-id'
import { useConnectionEditor, type ConnectionReport } from './use-connection-editor'

export function ConnectionReportPanel({
  onFocusField,
}: {
  onFocusField: (field: DiagnosisField) => void
}) {
  const activity = useConnectionEditor((editor) => editor.activity)
  const report = useConnectionEditor((editor) => editor.report)
  const isTrying = activity === 'testing' || activity === 'connecting'
  if (!isTrying && !report) return null
  return (
    <section
      aria-label="Connection test"
      aria-busy={isTrying}
      className="w-full max-w-143 shrink-0 @max-[1039px]:-order-1"
    >
      <header className="mb-2 flex h-6.5 items-center justify-between">
        <h2 className="font-semibold">Connection test</h2>
        <span role="status" className="flex items-center gap-1.5 text-fg-2 tabular-nums">
          {report ? outcomeOf(report) : <Trying />}
        </span>
      </header>
      {report && <Outcome report={report} onFocusField={onFocusField} />}
    </section>
  )
}

function Trying() {
  return (
    <>
      <Spinner /> Connecting…
    </>
  )
}

function outcomeOf({ ok, ms }: ConnectionReport): string {
  const word = ok ? 'Connected' : 'Failed'
  return ms === undefined ? word : `${word} ${ok ? 'in' : 'after'} ${formatDuration(ms)}`
}

function Outcome({
  report,
  onFocusField,
}: {
  report: ConnectionReport
  onFocusField: (field: DiagnosisField) => void
}) {
  const { ok, message, stages = [], diagnosis, warning, form } = report
  return (
    <div className="flex flex-col gap-4">
      {stages.length > 0 && (
        <ol>
          {stages.map((stage) => (
            <Stage key={stage.id} {...stage} />
          ))}
        </ol>
      )}
      {ok && <p className="-mt-1 text-fg-2">{message}</p>}
      {diagnosis && (
        <ConnectionProblem
          diagnosis={diagnosis}
          engine={form.engine}
          stages={stages}
          onFocusField={onFocusField}
        />
      )}
      {!ok && !diagnosis && <Notice tone="danger">{message}</Notice>}
      {warning && (
        <ConnectionProblem
          diagnosis={warning}
          engine={form.engine}
          stages={stages}
          tone="warning"
          onFocusField={onFocusField}
        />
      )}
    </div>
  )
}

const ICONS = {
  ok: <Check aria-label="Done" className="text-success" />,
  failed: <X aria-label="Failed" className="text-danger" />,
  skipped: <Minus aria-label="Not tried" />,
}

function Stage({ label, status, ms, note }: ConnectStageSchema) {
  return (
    <li
      className={cn(
        'flex h-7 items-center gap-2 border-t border-line-soft last:border-b',
        status === 'skipped' && 'text-fg-3',
      )}
    >
      {ICONS[status]}
      <span className={cn(status === 'failed' && 'font-semibold')}>{label}</span>
      <span className="min-w-0 flex-1 truncate font-mono text-11 text-fg-2">{note}</span>
      {ms !== undefined && (
        <span className="text-12 text-fg-2 tabular-nums">{formatDuration(ms)}</span>
      )}
    </li>
  )
}
