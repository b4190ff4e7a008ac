import { useEffect, useRef } from 'react'
import { usePresenting } from '../../store/presentation/use-presenting'
import { CodeBlock } from '../../ui/code-block'
import { Notice } from '../../ui/notice'
import type { AdminJob, JobEnd } from './admin-job'
import { ControlsRow } from './controls-row'

const SERVER = /--host=\S+ --port=\d+/ // hidden in presentation mode

/** Shows the output of the job and how it ended; nothing before the first job. */
export function JobLog({
  job,
  log,
  describeEnd,
}: {
  job: AdminJob
  log: readonly string[]
  describeEnd: (end: JobEnd) => string
}) {
  const presenting = usePresenting()
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    row.current?.scrollIntoView({ block: 'end' }) // it stands below a long form
  }, [job.state])
  if (job.state === 'idle') return null
  const command = 'command' in job ? job.command : undefined
  const shown = presenting ? command?.replace(SERVER, '--host=•••') : command
  return (
    <ControlsRow ref={row} label="Log">
      {shown !== undefined && (
        <p title={shown} className="truncate py-1 font-mono text-12 text-fg-2 select-text">
          {shown}
        </p>
      )}
      {job.state === 'refused' ? (
        <Notice tone="danger">{job.message}</Notice>
      ) : (
        <LogPane lines={log} />
      )}
      {job.state === 'ended' && (
        <Notice tone={job.end.ok || job.end.canceled ? 'info' : 'danger'}>
          {describeEnd(job.end)}
        </Notice>
      )}
    </ControlsRow>
  )
}

function LogPane({ lines }: { lines: readonly string[] }) {
  const pane = useRef<HTMLPreElement>(null)
  useEffect(() => {
    pane.current!.scrollTop = pane.current!.scrollHeight
  }, [lines])
  return (
    <CodeBlock
      ref={pane}
      tabIndex={0}
      role="log"
      aria-label="Log"
      className="h-40 overflow-y-auto outline-none focus-visible:shadow-focus"
    >
      {lines.length === 0 ? 'Output appears here.' : lines.join('\n')}
    </CodeBlock>
  )
}
