import { useState, type FormEvent } from 'react'
import { displayRedisKey, isBinaryKey, readEscapedKey } from '../../../shared/redis/wire-key'
import { ipc } from '../../base/ipc'
import { confirmRedisWrite } from '../../store/redis/redis-write-gate'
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
import { FieldError } from '../../ui/field-error'
import { SentFields } from '../../ui/sent-fields'
import { Spinner } from '../../ui/spinner'
import { EntryField } from '../key/editors/entry-field'
import { useSending, type Sending } from '../use-sending'
import { closeRedisDialog, useRedisDialog, type DialogOf } from './use-redis-dialog'

const WORDS = {
  rename: {
    title: 'Rename key',
    description: 'RENAMENX — keeps the value and TTL.',
    confirm: 'Rename',
    replace: 'Rename and replace',
  },
  copy: {
    title: 'Duplicate key',
    description: 'COPY — value and TTL are copied to the new key.',
    confirm: 'Duplicate',
    replace: 'Copy and replace',
  },
}

export function RenameCopyDialog() {
  const { isOpen, asked } = useRedisDialog('renameOrCopy')
  const sending = useSending()
  if (!asked) return null
  const { title, description } = WORDS[asked.mode]

  function close() {
    sending.clearError()
    closeRedisDialog()
  }

  return (
    <Dialog open={isOpen} onOpenChange={() => sending.isBusy || close()}>
      <DialogContent className="max-w-110" hideClose={sending.isBusy}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <NameForm asked={asked} sending={sending} close={close} />
      </DialogContent>
    </Dialog>
  )
}

interface NameFormProps {
  asked: DialogOf<'renameOrCopy'>
  sending: Sending
  close: () => void
}

function NameForm({ asked, sending: { isBusy, error, send }, close }: NameFormProps) {
  const { mode, keyName, db, onDone } = asked
  const isBinary = isBinaryKey(keyName) // then the name is typed with escapes, as it is shown
  const [typed, setTyped] = useState(displayRedisKey(keyName) + (mode === 'copy' ? ':copy' : ''))
  const newKey = isBinary ? readEscapedKey(typed) : typed
  const [overwrite, setOverwrite] = useState(false)
  const isReady = !isBusy && newKey !== '' && newKey !== undefined && newKey !== keyName

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!isReady) return
    const isDone = await send(async () => {
      await confirmRedisWrite()
      await ipc.redis.write({ kind: mode, key: keyName, newKey, overwrite }, { db })
    })
    if (!isDone) return
    close()
    onDone(newKey)
  }

  return (
    <form onSubmit={(event) => void submit(event)} className="contents">
      <SentFields isSent={isBusy}>
        <Field
          label="New key name"
          error={newKey === undefined && 'Write a byte as \\xff, and a backslash as \\\\'}
        >
          {(control) => <EntryField {...control} value={typed} onValue={setTyped} />}
        </Field>
        <CheckLine
          label="Replace the destination if it exists"
          checked={overwrite}
          onChange={setOverwrite}
        />
      </SentFields>
      {error !== null && <FieldError>{error}</FieldError>}
      <DialogFooter>
        <Button type="button" disabled={isBusy} onClick={close}>
          Cancel
        </Button>
        <Button type="submit" variant={overwrite ? 'destructive' : 'primary'} disabled={!isReady}>
          {isBusy && <Spinner />} {WORDS[mode][overwrite ? 'replace' : 'confirm']}
        </Button>
      </DialogFooter>
    </form>
  )
}
