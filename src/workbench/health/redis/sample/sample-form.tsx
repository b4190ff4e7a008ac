/*
 * Draws the form that starts and stops a key sample, and tells how far a run has come. The pattern
 * and the state of the run belong to the parent and arrive as props, while the text of the cap is
 * kept here. That text is parsed at each render, and a run can start only when it gives a number.
 * During a run the stop button takes the place of the run button, and the status follows the step
 * in `running`.
 */
import { Play } from 'lucide-react'
import { useState } from 'react'
import { MAX_SAMPLE } from '../../../../shared/redis/memory-analyzer-texts'
import { parseSampleCap } from '../../../redis/analyzer/sample-cap'
import { Input } from '../../../ui/input'
import { Pill } from '../../../ui/pill'
import { Spinner } from '../../../ui/spinner'
import { StopPill } from '../../../ui/stop-pill'
import { useNow } from '../../../ui/use-now'
import { countText } from '../../result/figures'
import type { SampleStep } from './use-key-sample'

export interface SampleFormProps {
  match: string
  onMatchChange: (match: string) => void
  running: SampleStep | null
  onRun: (most: number) => void
  onStop: () => void
}

export function SampleForm({ match, onMatchChange, running, onRun, onStop }: SampleFormProps) {
  // Kept as text, not as a number, so that the field can be empty or half typed.
  const [cap, setCap] = useState('5000')
  const most = parseSampleCap(cap)
  const range = `Sample 1 to ${countText(MAX_SAMPLE)} keys`
  return (
    <form
      className="flex flex-wrap items-center gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault()
        // Checked here as well as on the button: `onRun` needs a number, and a second run must not
        // start during the first.
        if (most !== null && !running) onRun(most)
      }}
    >
      <Input
        value={match}
        onChange={({ target }) => onMatchChange(target.value)}
        placeholder="MATCH pattern (e.g. user:*)"
        aria-label="MATCH pattern"
        spellCheck={false}
        autoComplete="off"
        className="w-64 font-mono"
      />
      <label className="flex items-center gap-1.5 text-12 text-fg-2">
        Sample
        <Input
          value={cap}
          onChange={({ target }) => setCap(target.value)}
          inputMode="numeric"
          aria-label="Sample cap"
          aria-invalid={most === null || undefined}
          title={range}
          className="w-18 text-right tabular-nums"
        />
      </label>
      {running ? (
        <StopPill label="Stop sampling" onStop={onStop} />
      ) : (
        <Pill type="submit" disabled={most === null} title={most === null ? range : undefined}>
          <Play className="fill-accent text-accent" /> Run sample
        </Pill>
      )}
      {running && (
        <span role="status" className="flex items-center gap-1.5 text-12 text-fg-2 tabular-nums">
          <Spinner />
          {running.step === 'weighing' ? (
            <span>
              SCAN + MEMORY USAGE, up to {countText(running.most)} keys
              <Elapsed since={running.since} />
            </span>
          ) : (
            `OBJECT FREQ ${running.done} / ${running.total}`
          )}
        </span>
      )}
    </form>
  )
}

/** Hidden from screen readers, which would read it out every second. */
function Elapsed({ since }: { since: number }) {
  const now = useNow(250)
  // A clock reading from before the start would give a negative time, so it is held at 0. 1,600 ms
  // is shown as 2s.
  return <span aria-hidden>, {Math.round(Math.max(0, now - since) / 1_000)}s</span>
}
