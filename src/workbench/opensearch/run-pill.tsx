import { Play } from 'lucide-react'
import { Pill } from '../ui/pill'
import { kbd } from '../ui/shortcut'
import { Spinner } from '../ui/spinner'
import { StopPill } from '../ui/stop-pill'

export interface RunPillProps {
  running: boolean
  disabled?: boolean
  onRun: () => void
  onCancel?: () => void // without it, a running request cannot be stopped here
}

export function RunPill({ running, disabled = false, onRun, onCancel }: RunPillProps) {
  const keys = kbd('⏎')
  if (running && onCancel) {
    return (
      <StopPill label="Cancel" text="Cancel" title="Cancel the running request" onStop={onCancel} />
    )
  }
  return (
    <Pill aria-label="Run" title={`Run (${keys})`} disabled={running || disabled} onClick={onRun}>
      {running ? <Spinner /> : <Play className="fill-accent text-accent" />}
      {running ? 'Running' : 'Run'}
      <span aria-hidden className="text-12 text-fg-2 @max-[480px]/bar:hidden">
        {keys}
      </span>
    </Pill>
  )
}
