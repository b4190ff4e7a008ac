// One check of the health screen under its title, from "still running" to what it found.

import { useShownError } from '../../store/presentation/use-shown-error'
import { Badge, type BadgeTone } from '../../ui/badge'
import { SectionHeading } from '../../ui/section-heading'
import { Spinner } from '../../ui/spinner'
import { FindingList } from './finding-list'
import { STATUS_LABEL, type HealthCheckResult, type HealthFix } from './health-result'
import type { HealthStatus } from './health-result'
import { ResultTable } from './result-table'

export interface CheckSectionProps {
  title: string
  result: HealthCheckResult | undefined // of an earlier run, while a new one is on its way
  isLoading: boolean
  /**
   * Without it the findings are still listed, but with no button to fix them.
   */
  onFix?: (fix: HealthFix) => void
}

/**
 * With no result there is only the heading. A check that could not run shows the evidence of its
 * first finding in place of a report, and any other result gets the full report. An earlier result
 * stays in view during a new run.
 */
export function CheckSection({ title, result, isLoading, onFix }: CheckSectionProps) {
  const shownError = useShownError()
  return (
    <section aria-label={title} className="flex flex-col gap-1.5">
      <SectionHeading action={<Verdict result={result} isLoading={isLoading} />}>
        {title}
      </SectionHeading>
      {result?.status === 'unknown' && (
        <p className="text-12 wrap-anywhere text-fg-2 select-text">
          {shownError(result.findings[0]?.evidence)}
        </p>
      )}
      {result && result.status !== 'unknown' && (
        <Report title={title} result={result} onFix={onFix} />
      )}
    </section>
  )
}

/**
 * A result wins over the loading flag, so the spinner appears only while there is nothing to show
 * yet. An unknown status shows its summary, such as "timed out", which says more than the general
 * label.
 */
function Verdict({ result, isLoading }: Pick<CheckSectionProps, 'result' | 'isLoading'>) {
  if (!result) return isLoading && <Spinner aria-label="Checking" />
  const { status, summary } = result
  return <Badge tone={TONE[status]}>{status === 'unknown' ? summary : STATUS_LABEL[status]}</Badge>
}

/**
 * Unknown shares the neutral tone with ok, so only the text of the badge tells them apart.
 */
const TONE: Readonly<Record<HealthStatus, BadgeTone>> = {
  ok: 'neutral',
  warn: 'warn',
  crit: 'danger',
  unknown: 'neutral',
}

interface ReportProps {
  title: string
  result: HealthCheckResult
  onFix: CheckSectionProps['onFix']
}

/**
 * The list and the table draw nothing when they are empty, so a healthy result can shrink to its
 * summary.
 */
function Report({ title, result, onFix }: ReportProps) {
  const { summary, findings, table, note } = result
  return (
    <>
      <p className="text-fg-2">{summary}</p>
      <FindingList findings={findings} onFix={onFix} />
      {table && <ResultTable table={table} label={title} />}
      {note && <p className="text-12 text-fg-3">{note}</p>}
    </>
  )
}
