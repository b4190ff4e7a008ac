import { useState, type FormEvent } from 'react'
import { isJson } from '../../../shared/json-text'
import { ipc } from '../../base/ipc'
import { confirmRedisWrite } from '../../store/redis/redis-write-gate'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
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
import { Input } from '../../ui/input'
import { Segmented } from '../../ui/segmented'
import { SentFields } from '../../ui/sent-fields'
import { Spinner } from '../../ui/spinner'
import { useDiscardQuestion } from '../../ui/use-discard-question'
import { EntryField, LongEntryField } from '../key/editors/entry-field'
import { useSending, type Sending } from '../use-sending'
import { newKeyOp, parseExpiry, type NewKeyForm, type NewKeyType } from './new-key'
import { closeRedisDialog, useRedisDialog } from './use-redis-dialog'

/** Creates a key with its first element. */
export function CreateKeyDialog() {
  const { isOpen, asked } = useRedisDialog('createKey')
  const [keyType, setKeyType] = useState<NewKeyType>('string') // kept for the next time
  const db = useSession((session) => session.redisDb)
  const [value, setValue] = useState('')
  const [askFirst, question] = useDiscardQuestion(value.trim() !== '' && 'the value you typed')
  const sending = useSending()
  if (!isOpen && value !== '') setValue('') // it is also closed from elsewhere, as another connection opens

  function close() {
    sending.clearError()
    closeRedisDialog()
  }

  return (
    <Dialog open={isOpen} onOpenChange={() => sending.isBusy || askFirst(close)}>
      <DialogContent className="max-w-130" hideClose={sending.isBusy}>
        <DialogHeader>
          <DialogTitle>New key</DialogTitle>
          <DialogDescription>Created in db{db}. Fails if the key already exists.</DialogDescription>
        </DialogHeader>
        <KeyForm
          initialKey={asked?.initialKey ?? ''}
          keyType={keyType}
          setKeyType={setKeyType}
          value={value}
          setValue={setValue}
          sending={sending}
          close={close}
        />
        {question}
      </DialogContent>
    </Dialog>
  )
}

interface KeyFormProps {
  initialKey: string
  keyType: NewKeyType
  setKeyType: (type: NewKeyType) => void
  value: string
  setValue: (value: string) => void
  sending: Sending
  close: () => void
}

function KeyForm(props: KeyFormProps) {
  const { initialKey, keyType, setKeyType, value, setValue, close } = props
  const { isBusy, error, send } = props.sending
  const [texts, setTexts] = useState<Omit<NewKeyForm, 'keyType' | 'value'>>({
    key: initialKey,
    field: '',
    score: '0',
    expiry: '',
  })
  const change = (changed: Partial<typeof texts>) =>
    setTexts((before) => ({ ...before, ...changed }))
  const op = newKeyOp({ ...texts, value, keyType })
  const { valueLabel, extra, rows } = KEY_TYPES[keyType]
  const isBadJson = keyType === 'json' && value !== '' && !isJson(value)

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!op || isBusy) return
    const { redisDb: db, redisKeyAdded, openRedisKey } = useSession.getState()
    const isDone = await send(async () => {
      await confirmRedisWrite()
      await ipc.redis.write(op, { db })
    })
    if (!isDone) return
    const ttlMs = op.ttlSeconds === undefined ? null : op.ttlSeconds * 1_000
    redisKeyAdded({ key: op.key, type: keyType, ttlMs, sizeBytes: null }, db)
    close()
    openRedisKey(op.key, db)
  }

  return (
    <form onSubmit={(event) => void submit(event)} className="contents">
      <SentFields isSent={isBusy}>
        <Field label="Key">
          {(control) => (
            <EntryField
              {...control}
              value={texts.key}
              onValue={(key) => change({ key })}
              placeholder="user:42:profile"
            />
          )}
        </Field>
        <Segmented
          ariaLabel="Key type"
          variant="track"
          stretch
          options={TYPE_OPTIONS}
          value={keyType}
          onChange={setKeyType}
        />
        {extra && (
          <Field label={extra.label}>
            {(control) => (
              <EntryField
                {...control}
                inputMode={extra.name === 'score' ? 'decimal' : undefined}
                value={texts[extra.name]}
                onValue={(text) => change({ [extra.name]: text })}
              />
            )}
          </Field>
        )}
        <Field label={valueLabel} error={isBadJson && 'Not valid JSON'}>
          {(control) => (
            <LongEntryField {...control} rows={rows} value={value} onValue={setValue} />
          )}
        </Field>
        <Field
          label="Expire after (seconds, optional)"
          error={parseExpiry(texts.expiry) === null && 'Use a positive whole number'}
        >
          {(control) => (
            <Input
              {...control}
              inputMode="numeric"
              placeholder="no expiry"
              value={texts.expiry}
              onChange={({ target }) => change({ expiry: target.value })}
              className="max-w-40 tabular-nums"
            />
          )}
        </Field>
      </SentFields>
      {error !== null && <FieldError>{error}</FieldError>}
      <DialogFooter>
        <Button type="button" disabled={isBusy} onClick={close}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={!op || isBusy}>
          {isBusy && <Spinner />} Create key
        </Button>
      </DialogFooter>
    </form>
  )
}

interface KeyTypeFields {
  readonly label: string
  readonly valueLabel: string
  readonly rows: number
  readonly extra?: { readonly name: 'field' | 'score'; readonly label: string }
}

const KEY_TYPES: Readonly<Record<NewKeyType, KeyTypeFields>> = {
  string: { label: 'String', valueLabel: 'Value', rows: 6 },
  hash: {
    label: 'Hash',
    valueLabel: 'Value',
    rows: 2,
    extra: { name: 'field', label: 'Field' },
  },
  list: { label: 'List', valueLabel: 'First element', rows: 2 },
  set: { label: 'Set', valueLabel: 'First member', rows: 2 },
  zset: {
    label: 'Sorted set',
    valueLabel: 'First member',
    rows: 2,
    extra: { name: 'score', label: 'Score' },
  },
  stream: {
    label: 'Stream',
    valueLabel: 'Value',
    rows: 2,
    extra: { name: 'field', label: 'Entry field' },
  },
  json: { label: 'JSON', valueLabel: 'JSON document', rows: 6 },
}

const TYPE_OPTIONS = Object.entries(KEY_TYPES).map(([value, { label }]) => ({
  value: value as NewKeyType,
  label,
}))
