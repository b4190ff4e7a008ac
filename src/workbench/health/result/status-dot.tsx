/*
 * Turns a health status into a coloured dot whose label, given to screen readers and shown on
 * hover, names the status in words, so colour is not its only sign.
 */
import { Dot, type DotTone } from '../../ui/dot'
import { STATUS_LABEL, type HealthStatus } from './health-result'

const STATUS_TONE: Readonly<Record<HealthStatus, DotTone>> = {
  ok: 'success',
  warn: 'warning',
  crit: 'danger',
  unknown: 'neutral',
}

export function StatusDot({ status, className }: { status: HealthStatus; className?: string }) {
  const label = STATUS_LABEL[status]
  return (
    <Dot
      role="img"
      aria-label={label}
      title={label}
      tone={STATUS_TONE[status]}
      className={className}
    />
  )
}
