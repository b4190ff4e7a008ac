// When a key expires: after a time, at a time, or never.

import { Timer } from 'lucide-react'
import { useRef, useState, type FormEvent } from 'react'
import type { RedisTtlMode } from '../../../store/session/redis'
import { Button } from '../../../ui/button'
import { FieldError } from '../../../ui/field-error'
import { Input } from '../../../ui/input'
import { Pill } from '../../../ui/pill'
import { Popover, PopoverContent, PopoverTrigger } from '../../../ui/popover'
import { Segmented } from '../../../ui/segmented'
import { SentFields } from '../../../ui/sent-fields'
import { Spinner } from '../../../ui/spinner'
import { useSending } from '../../use-sending'
import { ttlValue, type TtlUnit } from './ttl-value'

export interface TtlPopoverProps {
  text: string
  remainingMs: number | null // null without an expiry
  /**
   * The meaning of the number depends on the mode: seconds for expire, milliseconds for pexpire, a
   * Unix time in seconds for expireat. Persist has no time to give and passes 0.
   */
  onSet: (value: number, mode: RedisTtlMode) => Promise<unknown>
}

/**
 * Unit and typed text are the only input kept here. The number is derived from them on each
 * render, so the error mark, the disabled button and the submit handler all go by the same value.
 */
export function TtlPopover({ text, remainingMs, onSet }: TtlPopoverProps) {
  const [isOpen, setOpen] = useState(false)
  const [unit, setUnit] = useState<TtlUnit>('s')
  const [typed, setTyped] = useState('')
  const { isBusy, error, send, clearError } = useSending()
  const value = ttlValue(unit, typed)
  const field = useRef<HTMLInputElement>(null)

  function changeOpen(open: boolean) {
    // Opening and closing are both ignored while a change is being sent, so the form and its error
    // are still there when the answer comes.
    if (isBusy) return // a question of safe mode may stand above it
    setOpen(open)
    if (!open) return
    clearError()
    // The text filled in below is in seconds, so the unit has to go back to seconds with it.
    setUnit('s')
    // Once: the countdown goes on, and must not type into the field.
    const isLeft = remainingMs !== null && remainingMs > 0
    // With 89,600 ms left the field starts at "90". Without an expiry, or with no time left, it
    // starts empty.
    setTyped(isLeft ? String(Math.round(remainingMs / 1000)) : '')
  }

  async function set(newValue: number, mode: RedisTtlMode) {
    // Closes through setOpen, since changeOpen would still see the busy state of the render that
    // started the sending. If send gives a falsy result, the popover stays open with what was
    // typed.
    if (await send(() => onSet(newValue, mode))) setOpen(false)
  }

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    if (value !== undefined && !isBusy) void set(value, UNITS[unit].mode)
  }

  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      <PopoverTrigger asChild>
        <Pill aria-label="Edit TTL" title="Set or remove the expiry" className="tabular-nums">
          <Timer /> {text}
        </Pill>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label="TTL"
        onOpenAutoFocus={(event) => {
          // Replaces the popover's own choice of focus: the seconds filled in on opening are
          // selected, so typing replaces them.
          event.preventDefault()
          field.current?.select()
        }}
        className="w-76"
      >
        <form onSubmit={submit} className="flex flex-col gap-2.5">
          <SentFields isSent={isBusy}>
            <Segmented<TtlUnit>
              ariaLabel="TTL unit"
              variant="track"
              stretch
              options={UNIT_OPTIONS}
              value={unit}
              onChange={(chosen) => {
                setUnit(chosen)
                // A number typed for one unit means something else in another: 90 seconds would
                // become 90 milliseconds, and a date field cannot show "90" at all.
                setTyped('')
              }}
            />
            <Input
              ref={field}
              {...UNITS[unit].field}
              aria-invalid={typed !== '' && value === undefined}
              value={typed}
              onChange={({ target }) => setTyped(target.value)}
              className="font-mono"
            />
            {typed !== '' && value === undefined && (
              <FieldError>
                {unit === 'at' ? 'Pick a time in the future' : 'Use a positive whole number'}
              </FieldError>
            )}
          </SentFields>
          {error !== null && <FieldError>{error}</FieldError>}
          <div className="flex justify-end gap-2">
            <Button
              type="button"
              size="sm"
              title="Remove TTL (PERSIST)"
              disabled={isBusy || remainingMs === null}
              onClick={() => void set(0, 'persist')}
            >
              Persist
            </Button>
            <Button
              type="submit"
              size="sm"
              variant="primary"
              disabled={isBusy || value === undefined}
            >
              {isBusy && <Spinner />} Set expire
            </Button>
          </div>
        </form>
      </PopoverContent>
    </Popover>
  )
}

/**
 * Ties each unit to the mode that is sent and to the attributes of its input. The modes must fit
 * what ttlValue returns: it divides a moment by 1000, as expireat counts in seconds. A step of 1
 * lets the date field take seconds too.
 */
const UNITS = {
  s: {
    mode: 'expire',
    field: { 'aria-label': 'TTL seconds', placeholder: 'seconds', inputMode: 'numeric' },
  },
  ms: {
    mode: 'pexpire',
    field: { 'aria-label': 'TTL milliseconds', placeholder: 'milliseconds', inputMode: 'numeric' },
  },
  at: {
    mode: 'expireat',
    field: { 'aria-label': 'Expire at', type: 'datetime-local', step: 1 },
  },
} as const

/**
 * Each value must be a key of UNITS, because the chosen one is used to look up the mode and the
 * field.
 */
const UNIT_OPTIONS = [
  { value: 's', label: 'Seconds', title: 'EXPIRE' },
  { value: 'ms', label: 'Millis', title: 'PEXPIRE' },
  { value: 'at', label: 'At time', title: 'EXPIREAT' },
] as const
