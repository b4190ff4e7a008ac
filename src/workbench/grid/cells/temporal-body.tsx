/*
 * Shows the editor for a date, time or timestamp as several controls over one draft text. The raw
 * field, the "Now" button, the native picker and the offset field each pass a whole new text to
 * `onDraft`, and what they display is derived again from the draft. A text that cannot be split
 * therefore stays in the raw field while the picker goes empty. Only a half-typed offset is held
 * outside the draft.
 */
import { useState } from 'react'
import { Button } from '../../ui/button'
import { Hint } from '../../ui/hint'
import { Input } from '../../ui/input'
import type { TemporalKind } from './check-draft'
import type { EditorBodyProps } from './editor-body'
import {
  fromDatetimeLocal,
  hasOffset,
  joinTemporal,
  localZoneLabel,
  normaliseTime,
  nowText,
  offsetOf,
  pickedOffset,
  splitTemporal,
  toDatetimeLocal,
  TZ_RE,
  withOwnFraction,
} from './temporal-text'

const PLACEHOLDER: Record<TemporalKind, string> = {
  date: 'YYYY-MM-DD',
  time: 'HH:MM:SS',
  timestamp: 'YYYY-MM-DD HH:MM:SS',
  timestamptz: 'YYYY-MM-DD HH:MM:SS',
}

interface TemporalBodyProps extends EditorBodyProps {
  readonly kind: TemporalKind
  readonly type: string // tells a time with an offset from one without
  readonly shown: string | null // the cell's value, before any change
}

export function TemporalBody({ draft, onDraft, kind, type, shown }: TemporalBodyProps) {
  const isWithOffset = hasOffset(type)
  const offset = offsetOf(draft ?? '', type)
  return (
    <div className="grid grid-cols-[auto_1fr] items-center gap-x-3 gap-y-2.5">
      <span className="text-right text-fg-2">Value</span>
      <div className="flex gap-2">
        <Input
          data-first-focus
          aria-label="Raw value"
          placeholder={PLACEHOLDER[kind]}
          spellCheck={false}
          value={draft ?? ''}
          onChange={({ target }) => onDraft(target.value)}
          className="font-mono"
        />
        <Button type="button" className="h-6.5 px-2.5" onClick={() => onDraft(nowText(type))}>
          Now
        </Button>
      </div>
      <span className="text-right text-fg-2">Picker</span>
      <Picker draft={draft} onDraft={onDraft} kind={kind} type={type} shown={shown} />
      {isWithOffset && (
        <>
          <span className="text-right text-fg-2">Offset</span>
          <OffsetField draft={draft} onDraft={onDraft} type={type} />
        </>
      )}
      <Hint className="col-span-2">
        {isWithOffset
          ? offset === ''
            ? 'No offset given — the session time zone applies. '
            : `Stored with offset ${offset}. `
          : kind !== 'date' && 'No time zone is stored. '}
        Your zone: {localZoneLabel()}
      </Hint>
    </div>
  )
}

function Picker({ draft, onDraft, kind, type, shown }: TemporalBodyProps) {
  // Without parts, as for a null draft or the word "now", the fields below default to empty texts,
  // so the picker shows nothing.
  const parts = splitTemporal(draft ?? '', type)
  const { date = '', time = '', tz = '' } = parts ?? {}
  const look = 'w-full font-mono'
  if (kind === 'date') {
    return (
      <Input
        type="date"
        aria-label="Date"
        value={date}
        onChange={({ target }) => onDraft(target.value)}
        className={look}
      />
    )
  }
  if (kind === 'time') {
    // The offset is carried over: picking 11:30 for 10:00:00+02 gives 11:30:00+02.
    return (
      <Input
        type="time"
        step={1}
        aria-label="Time"
        value={normaliseTime(time).slice(0, 8)}
        onChange={({ target }) => onDraft(joinTemporal({ date: '', time: target.value, tz }, type))}
        className={look}
      />
    )
  }
  return (
    <Input
      type="datetime-local"
      step={1}
      aria-label="Date and time"
      value={toDatetimeLocal(draft ?? '', type)}
      onChange={({ target: { value } }) => {
        // A cleared or incomplete picker reports an empty text, which would otherwise replace the
        // draft with one that has no date.
        if (value === '') return
        const [day = '', picked = ''] = value.split('T')
        // The picker shows at most three digits of a second. With 10:00:07.123456 in the draft,
        // changing just the day still yields .123456.
        const moment = `${day}T${withOwnFraction(picked, time)}`
        // The "T" form without an offset is read as local time, which the lookup of the local
        // offset relies on.
        const offset = hasOffset(type) ? pickedOffset(moment, draft ?? '', shown ?? '') : ''
        onDraft(fromDatetimeLocal(moment, offset, type))
      }}
      className={look}
    />
  )
}

/** Edits the offset of a time. It keeps what is being typed until the offset is complete. */
function OffsetField({ draft, onDraft, type }: EditorBodyProps & { readonly type: string }) {
  // Null means that the field follows the draft; leaving the field returns to that.
  const [typed, setTyped] = useState<string | null>(null)
  // Without parts there is no time to attach an offset to, so the field is disabled.
  const parts = splitTemporal(draft ?? '', type)
  return (
    <Input
      aria-label="UTC offset"
      placeholder="+05:30"
      spellCheck={false}
      disabled={!parts}
      value={typed ?? parts?.tz ?? ''}
      onChange={({ target: { value } }) => {
        setTyped(value)
        // `TZ_RE` is anchored only at the end, so the match must equal the whole input. While
        // "+05:30" is typed, "+05" reaches the draft, "+05:" and "+05:3" do not. An emptied field
        // removes the offset.
        const isWhole = value === '' || TZ_RE.exec(value)?.[0] === value
        if (parts && isWhole) onDraft(joinTemporal({ ...parts, tz: value }, type))
      }}
      onBlur={() => setTyped(null)}
      className="w-28 font-mono"
    />
  )
}
