import { Play, Square } from 'lucide-react'
import { useState } from 'react'
import { runCommand } from '../commands/run-command'
import { shortcut } from '../ui/shortcut'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { Pill, PillChevron, SplitPill } from '../ui/pill'
import { Popover, PopoverTrigger } from '../ui/popover'
import { RunMenu } from './run-menu'
import { useRunRefusal } from './run-refusal'

export function RunButton() {
  const [open, setOpen] = useState(false)
  const refusal = useRunRefusal()
  return (
    <SplitPill>
      <Pill
        data-runs="after-key"
        disabled={refusal !== undefined}
        title={refusal}
        onClick={() => runCommand('runQuery')}
      >
        <Play className="fill-accent text-accent" />
        Run
        <Keys>{shortcut('runQuery')}</Keys>
      </Pill>
      <Popover open={open} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <PillChevron disabled={refusal !== undefined} aria-label="Run options" />
        </PopoverTrigger>
        <RunMenu />
      </Popover>
    </SplitPill>
  )
}

/**
 * Stops what runs. Put it where nothing else can be pressed: when the statement ends, a press that was meant for it must
 * not run anything.
 */
export function CancelButton() {
  const isRunning = useActiveTabSelect((tab) => tab?.queryRunState === 'running')
  if (!isRunning) return null
  return (
    <Pill onClick={() => runCommand('cancelQuery')}>
      <Square className="size-3 fill-current" />
      Cancel
      <Keys>{shortcut('cancelQuery')}</Keys>
    </Pill>
  )
}

function Keys({ children }: { children: string }) {
  return <span className="text-12 text-fg-2 @max-[520px]/actions:hidden">{children}</span>
}
