/*
 * Shows the state of a tail as a coloured dot with a word, derived from the status and two flags
 * that refine it.
 */
import type { PubsubTabState } from '../../store/redis/redis-tab-state'
import { Dot, type DotTone } from '../../ui/dot'

export function StatusChip({ state }: { state: PubsubTabState }) {
  const [label, tone] = lookOf(state)
  return (
    <span role="status" className="flex shrink-0 items-center gap-1.5 text-12 text-fg-2">
      <Dot tone={tone} /> {label}
    </span>
  )
}

type Look = [label: string, tone: DotTone]

function lookOf({ status, isCutOff, paused }: PubsubTabState): Look {
  // Being cut off goes before being paused: a live tail with both reads "reconnecting…". Other
  // statuses ignore both flags.
  if (status === 'live' && isCutOff) return ['reconnecting…', 'warning']
  return status === 'live' && paused ? ['paused', 'warning'] : LOOKS[status]
}

/**
 * The Record type demands an entry for each status, so a new one cannot be forgotten.
 */
const LOOKS: Record<PubsubTabState['status'], Look> = {
  subscribing: ['subscribing…', 'neutral'],
  live: ['live', 'success'],
  stopped: ['stopped', 'neutral'],
  error: ['error', 'danger'],
}
