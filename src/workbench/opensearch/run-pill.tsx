import { Play } from 'lucide-react'
import { Pill } from '../ui/pill'
import { kbd } from '../ui/shortcut'
import { Spinner } from '../ui/spinner'
import { StopPill } from '../ui/stop-pill'

export interface RunPillProps {
  running: boolean
  disabled?: boolean
  onRun: () => void // also while a request is under way: another one may take its place
}

export function RunPill({ running, disabled = false, onRun }: RunPillProps) {
  const keys = kbd('⏎')
  return (
    <Pill
      data-runs="after-key"
      aria-label="Run"
      title={`Run (${keys})`}
      disabled={disabled}
      onClick={onRun}
    >
      {running ? <Spinner /> : <Play className="fill-accent text-accent" />}
      Run
      <span aria-hidden className="text-12 text-fg-2 @max-[480px]/bar:hidden">
        {keys}
      </span>
    </Pill>
  )
}

/** Put it beside what gives way, so that no button moves when it comes and goes. */
export function CancelPill({ running, onCancel }: { running: boolean; onCancel: () => void }) {
  if (!running) return null
  return (
    <StopPill label="Cancel" text="Cancel" title="Cancel the running request" onStop={onCancel} />
  )
}
