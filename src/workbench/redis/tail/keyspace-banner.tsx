// Explains why no events about keys arrive, and offers to turn them on: most servers send none until they are told to.

import { useEffect, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { redisWriteGate } from '../../store/redis/redis-write-gate'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { useSending } from '../use-sending'
import { flagsWithKeyevents, notifyFlags, NOTIFY_SETTING, sendsKeyevents } from './keyevents'

/**
 * What is known of the server's setting. An empty flags text is a successful read, which is why it
 * is kept apart from unknown.
 */
type Setting =
  | { readonly state: 'loading' }
  | { readonly state: 'read'; readonly flags: string }
  | { readonly state: 'unknown'; readonly reason: string }

/**
 * Reads the setting once when shown and stays invisible while that runs or if the flags already
 * suffice. Otherwise the button opens a confirmation, and only confirming it sends the change.
 */
export function KeyspaceBanner() {
  const [setting, setSetting] = useState<Setting>({ state: 'loading' })
  const [isAsking, setAsking] = useState(false)
  const { isBusy, error, send } = useSending()
  // Not a change of data, so it needs no edit mode: only a connection that may write.
  const refusal = useSession((session) => redisWriteGate({ ...session, editMode: true }).reason)

  // The reply may come after the banner has gone; isShown then keeps it from setting state. No
  // catch is needed, since readSetting turns failures into a value.
  useEffect(() => {
    let isShown = true
    void readSetting().then((read) => isShown && setSetting(read))
    return () => void (isShown = false)
  }, [])

  if (setting.state === 'loading') return null
  if (setting.state === 'read' && sendsKeyevents(setting.flags)) return null
  // CONFIG SET replaces the whole value, so flags that were read are carried over: "Kx" becomes
  // "KxE". When the setting could not be read, the start is an empty text, which gives "EA".
  const flags = flagsWithKeyevents(setting.state === 'read' ? setting.flags : '')

  // Running inside send disables the button meanwhile and puts a refused CONFIG SET into error,
  // with the setting left as it was.
  const enable = () =>
    send(async () => {
      await ipc.redis.command(['CONFIG', 'SET', NOTIFY_SETTING, flags])
      // Asks the server again instead of assuming success. Once the new flags suffice, the check
      // above makes the banner vanish; a failed read shows up as unknown, not as an error of the
      // sending.
      setSetting(await readSetting())
    })

  return (
    <div
      role="status"
      className="flex shrink-0 items-center gap-3 border-b border-line bg-box-warning py-1.5 pr-2 pl-4 text-12"
    >
      <p className="min-w-0 flex-1 wrap-anywhere select-text">
        {setting.state === 'read' ? (
          <>
            Keyspace notifications are off (
            <code className="font-mono">
              {NOTIFY_SETTING} = "{setting.flags}"
            </code>
            ), so this tail stays empty.
          </>
        ) : (
          <>
            Could not read <code className="font-mono">{NOTIFY_SETTING}</code>: {setting.reason}
          </>
        )}
        {error !== null && (
          <span role="alert" className="text-danger-text">
            {' '}
            {error}
          </span>
        )}
        {refusal !== null && (
          <span className="text-fg-2"> {refusal}, so Ketrel cannot turn them on.</span>
        )}
      </p>
      <Button
        type="button"
        size="xs"
        disabled={isBusy || refusal !== null}
        onClick={() => setAsking(true)}
      >
        {isBusy ? 'Enabling…' : 'Enable'}
      </Button>
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setAsking}
        title="Enable keyspace notifications?"
        description={
          <>
            This runs{' '}
            <code className="font-mono text-fg">
              CONFIG SET {NOTIFY_SETTING} {flags}
            </code>{' '}
            on the server. It changes the live configuration for every client until the server
            restarts (it is not written to redis.conf), and costs some CPU on busy servers.
          </>
        }
        confirmLabel="Run CONFIG SET"
        variant="primary"
        onConfirm={() => void enable()}
      />
    </div>
  )
}

/**
 * Resolves in both cases: a command that fails becomes the unknown state with its error text as
 * the reason.
 */
async function readSetting(): Promise<Setting> {
  try {
    const { reply } = await ipc.redis.command(['CONFIG', 'GET', NOTIFY_SETTING])
    const flags = notifyFlags(reply)
    // Compared with null because an empty text, meaning that notifications are off, must count as
    // read.
    if (flags !== null) return { state: 'read', flags }
    return { state: 'unknown', reason: 'The server did not report the setting.' }
  } catch (error) {
    return { state: 'unknown', reason: errorText(error) }
  }
}
