import { useEffect, useEffectEvent, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { MOD, isMac } from '../../ui/shortcut'
import { dateReader } from '../../store/edits/edit-target'
import { offerToFinish } from '../../store/tables/open-editor'
import { useSession } from '../../store/use-session'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { PopoverContent } from '../../ui/popover'
import { ArrayBody } from './array-body'
import { byteaEditable } from './binary-text'
import type { BoolWords } from './bool-words'
import { ByteaBody, NOT_HEX } from './bytea-body'
import type { CellType, SmartEditorKind } from './cell-type'
import { checkDraft, temporalType } from './check-draft'
import { isTabbing } from '../is-tabbing'
import { BoolBody, EnumBody, UuidBody } from './choice-bodies'
import type { EditMove } from './inline-editor'
import { JsonBody } from './json-body'
import { isSetNullKey, SET_NULL_KEYS } from './set-null-keys'
import { TemporalBody } from './temporal-body'
import { typedStart } from './typed-choice'
import { usePressElsewhere } from './use-press-elsewhere'

export interface SmartCellEditorProps {
  readonly columnName: string
  readonly type: CellType
  readonly initial: string | null
  readonly typed?: string | undefined // the character that opened the editor
  /** The cell's text is still on its way, and `initial` is empty. What is typed meanwhile replaces it. */
  readonly isReading: boolean
  /** How the engine writes true and false. */
  readonly boolWords: BoolWords
  /** Undefined stands for an unchanged value. Returns false when it could not be staged; the editor then stays open. */
  readonly onCommit: (value: string | null | undefined, move?: EditMove) => boolean
  readonly onCancel: () => void
}

const KIND_LABEL: Record<Exclude<SmartEditorKind, 'text'>, string> = {
  json: 'JSON',
  array: 'Array',
  date: 'Date',
  time: 'Time',
  timestamp: 'Timestamp',
  timestamptz: 'Timestamp with time zone',
  enum: 'Enum',
  bool: 'Boolean',
  uuid: 'UUID',
  bytea: 'Binary (bytea)',
}

const SEVERAL_LINES: readonly SmartEditorKind[] = ['json', 'array', 'bytea']

/** Edits one value in a popover at its cell, with an editor for its kind. The caller draws the popover's anchor. */
export function SmartCellEditor({
  columnName,
  type,
  initial,
  typed: opener,
  isReading,
  boolWords,
  onCommit,
  onCancel,
}: SmartCellEditorProps) {
  const { kind, name: typeName, checkedAs, labels } = type
  const content = useRef<HTMLDivElement>(null)
  const [typed, setTyped] = useState<string | null | undefined>(() =>
    typedStart(kind, opener, labels, boolWords),
  )
  const draft = typed === undefined ? initial : typed
  const isWaiting = isReading && typed === undefined
  const latest = useRef(typed) // read right after an inner field has lost the focus, before the next render
  const isReadOnly = kind === 'bytea' && !byteaEditable(initial)
  const typedDigit = kind === 'bytea' && !isReadOnly ? opener : undefined
  const [bodyError, setBodyError] = useState(typedDigit && NOT_HEX) // one alone is no byte yet
  const check = (value: string | null) => checkDraft(kind, checkedAs, labels, value)
  // A date may be typed in the user's own format.
  const stored = useMemo(
    () => dateReader(useSession.getState)(columnName, draft),
    [columnName, draft],
  )
  const { error: draftError, warning = stored === draft ? undefined : `Stored as ${stored}` } =
    useMemo(
      () => checkDraft(kind, checkedAs, labels, isWaiting ? null : stored),
      [kind, checkedAs, labels, isWaiting, stored],
    )
  const error = bodyError ?? draftError
  // Whoever types on a cell goes on to the next with Enter or Tab, whatever its kind.
  const isSingleLine = !SEVERAL_LINES.includes(kind) || (opener !== undefined && !isReadOnly)

  function change(value: string | null) {
    latest.current = value
    setTyped(value)
  }

  function apply(move?: EditMove): boolean {
    innerField()?.blur()
    const value = latest.current === initial ? undefined : latest.current
    if (isReadOnly || bodyError !== undefined) return false
    if (value !== undefined && check(value).error !== undefined) return false
    return onCommit(value, move)
  }

  /** Applies the value when the user clicks elsewhere, or drops it when it cannot be applied. */
  function leave() {
    if (!apply()) onCancel()
  }

  const finish = useEffectEvent(() => {
    if (!isReadOnly) return apply()
    onCancel()
    return true
  })
  useEffect(() => offerToFinish(() => finish()), [])
  usePressElsewhere(content, leave)

  function useKey(event: KeyboardEvent) {
    const { key, shiftKey: shift } = event
    if (event.nativeEvent.isComposing || innerField()) return
    if (isSetNullKey(event)) {
      if (!isReadOnly) onCommit(null)
    } else if (key === 'Enter' && (event.metaKey || event.ctrlKey)) {
      apply()
    } else if (!isSingleLine) {
      return
    } else if (key === 'Enter' && !shift && !(event.target as Element).closest('button')) {
      apply('down')
    } else if (key === 'Tab') {
      apply(shift ? 'prev' : 'next')
    } else return
    event.preventDefault()
  }

  const body = { draft, onDraft: change }
  return (
    <PopoverContent
      ref={content}
      aria-label={`Edit ${columnName}`}
      tabIndex={-1}
      sideOffset={2}
      className="flex max-h-(--radix-popover-content-available-height) w-105 max-w-[92vw] flex-col gap-3 p-3"
      onKeyDown={useKey}
      onOpenAutoFocus={(event) => {
        event.preventDefault()
        const first = content.current?.querySelector<HTMLElement>('[data-first-focus]')
        ;(first ?? content.current)?.focus({ preventScroll: true })
        // In a field of several lines the caret would stand before the letter that opened it.
        if (first instanceof HTMLTextAreaElement && first.value === opener) {
          first.setSelectionRange(opener.length, opener.length)
        }
      }}
      onCloseAutoFocus={(event) => event.preventDefault()} // the grid takes the focus back itself
      onEscapeKeyDown={(event) => {
        event.preventDefault()
        // Escape in an inner field closes only that field.
        if (!innerField()) onCancel()
      }}
      onPointerDownOutside={(event) => {
        event.preventDefault()
        leave()
      }}
      onFocusOutside={(event) => {
        event.preventDefault()
        if (isTabbing()) leave() // a dialog that takes the focus finishes nothing
      }}
    >
      <header className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-mono text-13 font-semibold">{columnName}</h2>
          <p className="truncate text-12 text-fg-2">{kindTitle(kind, typeName)}</p>
        </div>
        {draft === null && <Badge className="font-mono text-null">NULL</Badge>}
      </header>
      <div className="-mx-3 max-h-90 overflow-y-auto px-3 py-0.5">
        {kind === 'json' && <JsonBody {...body} isWaiting={isWaiting} />}
        {kind === 'array' && (
          <ArrayBody
            {...body}
            typeName={checkedAs}
            labels={labels}
            isTyped={opener !== undefined}
          />
        )}
        {kind === 'enum' && (
          <EnumBody {...body} labels={labels ?? []} typed={opener} onChoose={() => apply('down')} />
        )}
        {kind === 'bool' && <BoolBody {...body} words={boolWords} />}
        {kind === 'uuid' && <UuidBody {...body} />}
        {kind === 'bytea' && (
          <ByteaBody {...body} typed={typedDigit} isReadOnly={isReadOnly} onError={setBodyError} />
        )}
        {(kind === 'date' || kind === 'time' || kind === 'timestamp' || kind === 'timestamptz') && (
          <TemporalBody
            {...body}
            kind={kind}
            type={temporalType(kind, checkedAs)}
            shown={initial}
          />
        )}
      </div>
      {error !== undefined ? (
        <FieldError className="max-h-18 shrink-0 overflow-y-auto wrap-anywhere">{error}</FieldError>
      ) : (
        warning !== undefined && (
          <p
            role="status"
            className="max-h-18 shrink-0 overflow-y-auto text-12 wrap-anywhere text-fg-2"
          >
            {warning}
          </p>
        )
      )}
      <footer className="flex items-center gap-2">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          className="-ml-1.5"
          title={`Set to SQL NULL (${SET_NULL_KEYS})`}
          disabled={isReadOnly}
          onClick={() => onCommit(null)}
        >
          Set NULL
        </Button>
        <p className="min-w-0 flex-1 truncate text-right text-11 text-fg-3">
          {isSingleLine
            ? 'Enter apply · Tab next · Esc cancel'
            : `${isMac ? '⌘↵' : `${MOD}+↵`} apply · Esc cancel`}
        </p>
        <Button type="button" size="sm" onClick={onCancel}>
          {isReadOnly ? 'Close' : 'Cancel'}
        </Button>
        {!isReadOnly && (
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={error !== undefined}
            onClick={() => apply()}
          >
            Apply
          </Button>
        )}
      </footer>
    </PopoverContent>
  )
}

function innerField(): HTMLElement | undefined {
  const { activeElement } = document
  const isInner = activeElement instanceof HTMLElement && 'innerField' in activeElement.dataset
  return isInner ? activeElement : undefined
}

function kindTitle(kind: SmartEditorKind, typeName: string): string {
  if (kind === 'json' || kind === 'text') return KIND_LABEL.json
  const isOtherBinary = kind === 'bytea' && typeName !== 'bytea'
  return `${isOtherBinary ? 'Binary' : KIND_LABEL[kind]} · ${typeName}`
}
