/*
 * Shows the running version, when updates were last looked for and where the update stands, with
 * buttons to check and to install. The version is asked for once over ipc, while the status comes
 * from useUpdate. Clicks only send a request over ipc and ignore its result; what happens next
 * appears through the status.
 */
import { Download, RefreshCw } from 'lucide-react'
import { useEffect, useState } from 'react'
import { ipc } from '../../base/ipc'
import { Button } from '../../ui/button'
import { Hint } from '../../ui/hint'
import { useNow } from '../../ui/use-now'
import { describeCheckedAt } from './describe-checked-at'
import { describeUpdate } from './describe-update'
import { useUpdate } from './use-update'

/**
 * How often the time is renewed, so that "1 minute ago" moves on without a new status.
 */
const CLOCK_MS = 30_000

/** Which Ketrel this is, and whether there is a newer one. */
export function AboutRows() {
  const { status, lastCheckedAt } = useUpdate()
  const now = useNow(CLOCK_MS)
  const [version, setVersion] = useState<string>()
  // The void matters: an effect that returned the promise would hand React something that is not a
  // cleanup function.
  useEffect(() => void ipc.app.meta().then(({ version }) => setVersion(version)), [])

  // A list of status kinds, not a flag. It includes 'available', since the download then runs in
  // the background; after an error or with a manual update, checking stays possible.
  const isBusy = ['checking', 'available', 'downloading', 'downloaded', 'restarting']
  return (
    <div className="flex flex-col gap-1 pl-34">
      <p className="tabular-nums">
        <strong className="font-semibold">Ketrel</strong> v{version ?? '—'}
        <span className="ml-2 text-12 text-fg-2">
          Last checked: {describeCheckedAt(lastCheckedAt, now)}
        </span>
      </p>
      <Hint role="status">{describeUpdate(status, version)}</Hint>
      <div className="flex flex-wrap gap-2 py-1">
        <InstallButton />
        <Button
          type="button"
          size="sm"
          variant="outline"
          disabled={isBusy.includes(status.kind)}
          onClick={() => void ipc.update.check()}
        >
          <RefreshCw className={status.kind === 'checking' ? 'animate-spin' : ''} /> Check now
        </Button>
      </div>
    </div>
  )
}

function InstallButton() {
  const status = useUpdate(({ status }) => status)
  const button = { type: 'button', size: 'sm', variant: 'primary' } as const
  const install = () => void ipc.update.install()
  if (status.kind === 'available-manual') {
    const title = status.reason ?? 'Opens the download page in your browser'
    return (
      <Button {...button} title={title} onClick={install}>
        <Download /> Download v{status.version}
      </Button>
    )
  }
  // In the other states there is nothing to install, so no button. While restarting it stays in
  // place, disabled.
  if (status.kind !== 'downloaded' && status.kind !== 'restarting') return null
  return (
    <Button {...button} disabled={status.kind === 'restarting'} onClick={install}>
      <Download /> Restart to update{status.kind === 'downloaded' && ` to v${status.version}`}
    </Button>
  )
}
