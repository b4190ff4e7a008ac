/*
 * Edits one cell in a text area that keeps no draft of its own: each change goes out through
 * `onChange` and comes back as `value`. Enter, Tab, the NULL key or button, a press elsewhere and
 * an outside request to finish all end in `onCommit`, with an `EditEnd` that says where selection
 * and focus go. Only Escape takes the other way, `onCancel`. The owner closes the editor.
 */
import { useEffect, useEffectEvent, useRef, type KeyboardEvent } from 'react'
import { offerToFinish } from '../../store/tables/open-editor'
import type { CellText } from '../cell-display'
import { cn } from '../../ui/cn'
import { FieldError } from '../../ui/field-error'
import { isSetNullKey, SET_NULL_KEYS } from './set-null-keys'
import { usePressElsewhere } from './use-press-elsewhere'
import { ValueArea } from './value-area'

/** Where the selection goes once a value is staged. */
export type EditMove = 'down' | 'next' | 'prev'

/**
 * Without `move` the selection stays where it is. `refocus` is false when the user pressed
 * elsewhere, so that the focus is not pulled back from there.
 */
export interface EditEnd {
  readonly move?: EditMove
  readonly refocus: boolean
}

export interface InlineEditorProps {
  readonly label: string
  readonly value: CellText
  readonly takesFocus: boolean
  readonly fault: string | undefined
  readonly onChange: (value: string) => void
  /** Returns false when the value could not be staged; the editor then stays open. */
  readonly onCommit: (value: CellText, end: EditEnd) => boolean
  readonly onCancel: () => void
}

/**
 * Edits the text of a cell in place, and grows with what is typed. An `input` would drop the line breaks of a
 * value at the first key.
 */
export function InlineEditor({
  label,
  value,
  takesFocus,
  fault,
  onChange,
  onCommit,
  onCancel,
}: InlineEditorProps) {
  const editor = useRef<HTMLDivElement>(null)
  const field = useRef<HTMLTextAreaElement>(null)
  // The effect below registers its callback once. Through the effect event it still commits the
  // latest `value`, where a plain closure would commit the one from the first render.
  const commit = useEffectEvent((end: EditEnd) => onCommit(value, end))
  useEffect(() => offerToFinish(() => commit({ refocus: true })), [])
  usePressElsewhere(editor, () => onCommit(value, { refocus: false }))
  // Runs only when `takesFocus` changes, so typing never moves the caret to the end.
  useEffect(() => {
    const { current } = field
    if (!current || !takesFocus) return
    current.focus()
    current.setSelectionRange(current.value.length, current.value.length)
    current.scrollTop = current.scrollHeight // to the caret
  }, [takesFocus])

  // While an input method composes text, Enter and Escape belong to it and must not end the edit.
  function useKey(event: KeyboardEvent) {
    const { key, shiftKey: shift, altKey: alt } = event
    if (event.nativeEvent.isComposing) return
    if (isSetNullKey(event)) {
      onCommit(null, { refocus: true })
    } else if (key === 'Enter' && alt) {
      document.execCommand('insertText', false, '\n') // as typed, so that it can be undone
    } else if (key === 'Enter') {
      // Enter gives `{ move: 'down', refocus: true }`, Shift+Enter just `{ refocus: true }`.
      // Alt+Enter was handled before and never gets here.
      onCommit(value, { ...(!shift && { move: 'down' }), refocus: true })
    } else if (key === 'Tab') {
      onCommit(value, { move: shift ? 'prev' : 'next', refocus: true })
    } else if (key === 'Escape') {
      onCancel()
    } else return
    // Reached only by keys handled above. It keeps Tab from moving the focus and Enter from adding
    // a line break, and keeps handlers further up from acting on the same key.
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div ref={editor} className="pointer-events-auto relative w-max min-w-full bg-background">
      <ValueArea
        ref={field}
        rows={1}
        aria-label="Cell value"
        aria-description={label}
        aria-invalid={fault !== undefined}
        placeholder="NULL"
        value={value ?? ''}
        onValue={onChange}
        onKeyDown={useKey}
        className={cn(
          'field-sizing-content h-auto max-h-48.5 min-h-6 max-w-120 min-w-full resize-none scroll-mt-7 scroll-ml-11 [scrollbar-width:none]',
          'rounded-none py-0 pr-12 pl-2 text-13/6 tabular-nums inset-ring-2 inset-ring-accent placeholder:text-null',
          'shadow-popover focus-visible:shadow-popover focus-visible:inset-ring-accent',
          'aria-invalid:inset-ring-danger aria-invalid:focus-visible:shadow-popover aria-invalid:focus-visible:inset-ring-danger',
        )}
      />
      <button
        type="button"
        tabIndex={-1}
        title={`Set NULL (${SET_NULL_KEYS})`}
        onPointerDown={(event) => event.preventDefault()} // the field keeps the focus
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => onCommit(null, { refocus: true })}
        className="absolute top-1 right-1 h-4 rounded-xs px-1 font-sans text-10/4 text-fg-2 outline-none hover:bg-control hover:text-fg"
      >
        NULL
      </button>
      {fault !== undefined && (
        <FieldError className="absolute top-full left-0 mt-1 w-max max-w-80 rounded-sm bg-raised px-2 py-1 font-sans shadow-popover">
          {fault}
        </FieldError>
      )}
    </div>
  )
}
