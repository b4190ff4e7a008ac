import type { ReactNode } from 'react'
import {
  formatElapsed,
  isBusyPhase,
  phaseLabel,
  type QueryLifecycle,
} from '../../store/session/query-lifecycle'
import { cn } from '../../ui/cn'
import { Spinner } from '../../ui/spinner'
import { StuckCancelActions } from './stuck-cancel-actions'
import { useElapsed } from './use-elapsed'
import { workAhead } from './work-ahead'

export interface RunStatusChipProps {
  tabId: string
  lifecycle: QueryLifecycle | undefined
  settled?: ReactNode // shown after a run that succeeded; its container is narrow below 520 px
}

/** Shows the state of a tab's run in a word and a time. */
export function RunStatusChip({ tabId, lifecycle, settled }: RunStatusChipProps) {
  const isBusy = lifecycle !== undefined && isBusyPhase(lifecycle.phase)
  const running = useElapsed(isBusy ? (lifecycle.startedAt ?? lifecycle.since) : undefined)
  if (!lifecycle || lifecycle.phase === 'idle') return null
  const { phase, elapsedMs } = lifecycle
  if (phase === 'succeeded') {
    if (!settled) return null
    return (
      // Where the text does not fit, it wraps below a spacer and out of sight: "15" is no duration.
      <span className="flex h-lh flex-wrap overflow-hidden text-12 text-fg-2 tabular-nums before:h-lh before:w-px @max-[520px]:hidden">
        <span>{settled}</span>
      </span>
    )
  }
  const isTrouble = phase === 'failed' || phase === 'disconnected' || phase === 'unknown'
  const elapsed = isBusy ? running : elapsedMs
  return (
    // What does not fit wraps out of sight as a whole: "R" is no state.
    <span
      className={cn(
        'flex h-5.5 min-w-0 flex-wrap gap-x-1.5 overflow-hidden text-12/5.5 text-fg-2',
        !isBusy && 'before:-mr-1.5 before:h-5.5 before:w-px', // the first of a line never wraps
      )}
    >
      {isBusy && <Spinner className="my-1.25 size-3" />}
      <span className={cn('whitespace-nowrap', isTrouble && 'text-danger-text')}>
        {phaseLabel(workAhead(tabId, lifecycle) ? 'queued' : phase)}
      </span>
      {elapsed !== undefined && <span className="tabular-nums">{formatElapsed(elapsed)}</span>}
      <StuckCancelActions lifecycle={lifecycle} />
    </span>
  )
}
