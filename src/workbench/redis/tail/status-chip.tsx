import type { PubsubTabState } from '../../store/redis/redis-tab-state'
import { Dot, type DotTone } from '../../ui/dot'

type Status = PubsubTabState['status']

export function StatusChip({ status, isPaused }: { status: Status; isPaused: boolean }) {
  const [label, tone] = isPaused && status === 'live' ? PAUSED : LOOKS[status]
  return (
    <span role="status" className="flex shrink-0 items-center gap-1.5 text-12 text-fg-2">
      <Dot tone={tone} /> {label}
    </span>
  )
}

const PAUSED: [string, DotTone] = ['paused', 'warning']

const LOOKS: Record<Status, [label: string, tone: DotTone]> = {
  subscribing: ['subscribing…', 'neutral'],
  live: ['live', 'success'],
  stopped: ['stopped', 'neutral'],
  error: ['error', 'danger'],
}
