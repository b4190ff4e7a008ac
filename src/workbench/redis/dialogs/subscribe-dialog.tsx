import { useState, type FormEvent } from 'react'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CheckLine } from '../../ui/check-line'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { closeRedisDialog, useRedisDialog } from './use-redis-dialog'

/** Chooses what a new tab listens to. */
export function SubscribeDialog() {
  const { isOpen } = useRedisDialog('subscribe')
  const [isPattern, setPattern] = useState(false) // kept for the next time
  return (
    <Dialog open={isOpen} onOpenChange={closeRedisDialog}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle>Subscribe to a channel</DialogTitle>
          <DialogDescription>
            Opens a live tail tab. Use a pattern to PSUBSCRIBE to many channels.
          </DialogDescription>
        </DialogHeader>
        <ChannelForm isPattern={isPattern} setPattern={setPattern} />
      </DialogContent>
    </Dialog>
  )
}

interface ChannelFormProps {
  isPattern: boolean
  setPattern: (isPattern: boolean) => void
}

function ChannelForm({ isPattern, setPattern }: ChannelFormProps) {
  const db = useSession((session) => session.redisDb)
  const [text, setText] = useState('')
  const channel = text.trim()

  function subscribe(event: FormEvent) {
    event.preventDefault()
    if (channel === '') return
    closeRedisDialog()
    useSession.getState().openRedisPubsub(channel, isPattern)
  }

  return (
    <form onSubmit={subscribe} className="contents">
      <Field label="Channel">
        {(control) => (
          <Input
            {...control}
            value={text}
            onChange={({ target }) => setText(target.value)}
            placeholder={isPattern ? 'news:* (PSUBSCRIBE)' : 'news.alerts (SUBSCRIBE)'}
            spellCheck={false}
            autoComplete="off"
            className="font-mono"
          />
        )}
      </Field>
      <div className="flex items-center justify-between gap-3">
        <CheckLine label="Pattern (PSUBSCRIBE)" checked={isPattern} onChange={setPattern} />
        <Button
          type="button"
          variant="link"
          title="Needs notify-keyspace-events on the server (e.g. CONFIG SET notify-keyspace-events KA)"
          onClick={() => {
            setText(`__keyspace@${db}__:*`)
            setPattern(true)
          }}
        >
          Keyspace notifications for db{db}
        </Button>
      </div>
      <DialogFooter>
        <Button type="button" onClick={closeRedisDialog}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={channel === ''}>
          Subscribe
        </Button>
      </DialogFooter>
    </form>
  )
}
