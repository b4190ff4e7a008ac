/*
 * Turns the status of the app's own update into a small sign in the top bar. Each kind of status
 * maps to one view: nothing, a progress ring, a button to restart or download, or a warning that
 * checks again when pressed. Presses go through `ipc.update`, and the badge changes when
 * `useUpdate` reports a new status.
 */
import { Download, RefreshCw, TriangleAlert } from 'lucide-react'
import { ipc } from '../../base/ipc'
import { useUpdate } from '../../settings/updates/use-update'
import { Pill } from '../../ui/pill'
import { ProgressRing } from '../../ui/progress-ring'
import { ToolbarButton } from '../../ui/toolbar-button'

/** Stands in the top bar only while an update of Ketrel itself wants attention. */
export function UpdateBadge() {
  const status = useUpdate(({ status }) => status)
  switch (status.kind) {
    case 'idle':
    case 'checking':
    case 'not-available':
      return null
    case 'available':
      return <Progress title={`Update v${status.version} found, downloading`} />
    case 'downloading': {
      // Rounded once, so that the ring and its title agree: 41.6 gives 42 in both.
      const percent = Math.round(status.percent)
      return <Progress percent={percent} title={`Downloading update, ${percent}%`} />
    }
    // Both kinds share one pill, which is merely disabled and relabelled during the restart, so it
    // stays in place after the press.
    case 'downloaded':
    case 'restarting': {
      const isRestarting = status.kind === 'restarting'
      return (
        <Pill
          title={`Restart to install Ketrel v${status.version}`}
          aria-label={`Restart to update to Ketrel ${status.version}`}
          disabled={isRestarting}
          onClick={() => void ipc.update.install()}
          className="h-7 rounded-pill bg-accent-fill font-medium text-white not-disabled:hover:bg-accent-fill"
        >
          <RefreshCw className={isRestarting ? 'size-3.5 animate-spin' : 'size-3.5'} />
          {isRestarting ? 'Restarting…' : 'Restart to update'}
        </Pill>
      )
    }
    case 'available-manual':
      return (
        <Pill
          title={`Download Ketrel v${status.version}${status.reason ? `. ${status.reason}` : ''}`}
          aria-label={`Download Ketrel ${status.version}`}
          onClick={() => void ipc.update.install()}
          className="h-7 rounded-pill bg-transparent inset-ring inset-ring-line-strong"
        >
          <Download className="size-3.5" />
          Update
        </Pill>
      )
    // The label continues after the message with ". Try again", so a full stop at its end is
    // removed first: "Disk full." gives "Update problem: Disk full. Try again".
    case 'error':
      return (
        <ToolbarButton
          label={`Update problem: ${status.message.replace(/\.$/, '')}. Try again`}
          title={`${status.message} — click to try again`}
          onClick={() => void ipc.update.check()}
          className="text-warning-text"
        >
          <TriangleAlert />
        </ToolbarButton>
      )
  }
}

/**
 * Leaves `percent` out when it is not known. The comparison with undefined matters at the start of
 * a download, where 0 is a real value and a truthiness test would drop it.
 */
function Progress({ percent, title }: { percent?: number; title: string }) {
  return (
    <span role="img" aria-label={title} title={title} className="flex px-1 text-accent">
      <ProgressRing {...(percent !== undefined && { percent })} className="size-4" />
    </span>
  )
}
