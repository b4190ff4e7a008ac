/*
 * Shows a dialog for one element of a collection, with one or two fields depending on the value's
 * type. The row's texts become the starting state, and saving hands them with the typed ones to
 * elementChange, whose result goes to onWrite through useSending. The dialog closes itself only
 * when that sending succeeds; until then it stays open with what was typed. wordsFor decides the
 * wording and, by giving a valueLabel or not, whether there is a second field.
 */
import { useRef, useState, type FormEvent } from 'react'
import type { RedisValueType } from '../../../../shared/redis/records'
import type { ValueAreaProps } from '../../../grid/cells/value-area'
import { Button } from '../../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../ui/dialog'
import { Field } from '../../../ui/field'
import { FieldError } from '../../../ui/field-error'
import { SentFields } from '../../../ui/sent-fields'
import { Spinner } from '../../../ui/spinner'
import { useDiscardQuestion } from '../../../ui/use-discard-question'
import { useSending } from '../../use-sending'
import type { ValueOp } from '../use-careful-write'
import { elementChange } from './element-change'
import { EntryField, LongEntryField } from './entry-field'

export interface ElementEditDialogProps {
  type: RedisValueType
  row: readonly string[]
  keyName: string
  /**
   * Gets null when elementChange finds nothing to change, so it has to accept a save that writes
   * nothing.
   */
  onWrite: (change: ValueOp | null) => Promise<unknown>
  onClose: () => void
}

/** Changes one element of a collection. It lives as long as the element is edited. */
export function ElementEditDialog({
  type,
  row: [first = '', second = ''],
  keyName,
  onWrite,
  onClose,
}: ElementEditDialogProps) {
  const { noun, label, description, valueLabel } = wordsFor(type, first)
  // A list's row is its index and its element, so the first field edits the second cell. With the
  // row 7, v, `name` starts as 'v'; typing w leads to listSet at index 7 with the value 'w'.
  // `value` is not shown then and keeps its start.
  const [name, setName] = useState(type === 'list' ? second : first)
  const [value, setValue] = useState(second)
  const lastField = useRef<HTMLTextAreaElement>(null) // what one most often wants to change
  const { isBusy, error, send } = useSending()
  // Only the first field must be filled: a hash field may well hold an empty value.
  const isReady = name !== '' && !isBusy
  const isChanged = name !== (type === 'list' ? second : first) || value !== second
  const [askFirst, question] = useDiscardQuestion(isChanged && 'what you changed')

  async function save(event: FormEvent) {
    event.preventDefault()
    // elementChange throws for a score that is no number. Inside an async function this becomes a
    // rejected promise, so it reaches `send` in the same way as a failed write.
    const write = async () => onWrite(elementChange(type, keyName, [first, second], [name, value]))
    // Enter submits the form by requestSubmit, which a disabled Save button does not prevent, so
    // readiness is tested here too.
    if (isReady && (await send(write))) onClose()
  }

  // While a change is being sent, requests to close are ignored; otherwise askFirst stands between
  // the request and onClose.
  return (
    <Dialog open onOpenChange={() => isBusy || askFirst(onClose)}>
      <DialogContent
        className="max-w-140"
        hideClose={isBusy}
        isChanged={isChanged}
        onOpenAutoFocus={(event) => {
          // Without this the dialog would choose the focus itself. The field is the value or
          // score, or the only field where there is no second one.
          event.preventDefault()
          lastField.current?.focus()
        }}
      >
        <DialogHeader>
          <DialogTitle>Edit {noun}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <form onSubmit={(event) => void save(event)} className="contents">
          <SentFields isSent={isBusy}>
            <TextField
              label={label}
              isLong={type === 'list'}
              value={name}
              onValue={setName}
              ref={valueLabel === undefined ? lastField : undefined}
            />
            {valueLabel !== undefined && (
              <TextField
                label={valueLabel}
                isLong={type === 'hash'}
                value={value}
                onValue={setValue}
                inputMode={type === 'zset' ? 'decimal' : undefined}
                ref={lastField}
              />
            )}
          </SentFields>
          {error !== null && <FieldError>{error}</FieldError>}
          <DialogFooter>
            <Button type="button" disabled={isBusy} onClick={onClose}>
              Cancel
            </Button>
            <Button type="submit" variant="primary" disabled={!isReady}>
              {isBusy && <Spinner />} Save
            </Button>
          </DialogFooter>
        </form>
        {question}
      </DialogContent>
    </Dialog>
  )
}

function TextField({
  label,
  isLong,
  ...field
}: ValueAreaProps & { label: string; isLong: boolean }) {
  // The caller's props come after those from Field, so they win where both set the same one. In a
  // long field Enter breaks the line, in a short one it submits.
  return (
    <Field label={label}>
      {(control) =>
        isLong ? (
          <LongEntryField {...control} rows={6} {...field} className="resize-y" />
        ) : (
          <EntryField {...control} {...field} />
        )
      }
    </Field>
  )
}

interface Words {
  readonly noun: string
  readonly label: string // of the field, the member or the element
  readonly description: string
  /**
   * Left out where an element has a single text, as in a list or a set; the second field is then
   * not rendered and the first one takes the focus.
   */
  readonly valueLabel?: string
}

/**
 * `index` is the row's first cell, whatever the type; only the list's label uses it.
 */
function wordsFor(type: RedisValueType, index: string): Words {
  switch (type) {
    case 'hash':
      return {
        noun: 'field',
        label: 'Field',
        valueLabel: 'Value',
        description: 'Renaming the field uses HSET + HDEL in one transaction.',
      }
    case 'zset':
      return {
        noun: 'member',
        label: 'Member',
        valueLabel: 'Score',
        description: 'ZADD updates the score; renaming a member is ZADD + ZREM.',
      }
    case 'list':
      return {
        noun: 'element',
        label: `Element at index ${index}`,
        description: 'LSET by index — if the list changed since loading, refresh first.',
      }
    // A set comes here, as does any type without a case of its own.
    default:
      return {
        noun: 'member',
        label: 'Member',
        description: 'SADD the new member, then SREM the old one.',
      }
  }
}
