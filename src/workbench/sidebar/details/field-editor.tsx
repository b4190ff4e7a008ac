/*
 * Edits the value of one field as text, or as a row of buttons where the type has fixed choices.
 * Saving passes through one function that checks, stages and returns the reason for a refusal;
 * only then does the editor close. Leaving the panel by pointer or a request to finish takes the
 * same path, while removal from outside stages the text in a cleanup and reports a refusal to the
 * parent. Cancel and Escape close without staging, and a flag keeps the cleanup from staging after
 * that.
 */
import { useEffect, useEffectEvent, useRef, useState, type KeyboardEvent } from 'react'
import type { CellType } from '../../grid/cells/cell-type'
import { boolWordsOf } from '../../grid/cells/bool-words'
import { checkDraft, valueFault } from '../../grid/cells/check-draft'
import { prettyJson } from '../../../shared/json-text'
import { parseBool } from '../../grid/cells/scalar-text'
import { ValueArea } from '../../grid/cells/value-area'
import { offerToFinish } from '../../store/tables/open-editor'
import { errorText } from '../../../shared/errors/error-text'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { Hint } from '../../ui/hint'

/**
 * A longer text gets six rows instead of two, as do JSON and a text with line breaks.
 */
const LONGEST_LINE = 60

export interface FieldEditorProps {
  name: string
  type: CellType
  /**
   * Null is SQL NULL and differs from an empty string, though both begin as an empty text area.
   */
  initial: string | null
  takesFocus: boolean
  /** Throws an error with the reason when the value cannot be staged. */
  onSave: (value: string | null) => void
  /** The editor was removed with a text that cannot be staged. */
  onLost: (typed: string, why: string) => void
  /**
   * Tells whether the focus was inside, so that the parent can put it back on the edit button.
   */
  onDone: (hadFocus: boolean) => void
}

/** Changes one field of the row in its place. */
export function FieldEditor(props: FieldEditorProps) {
  const { name, type, initial, takesFocus, onSave, onLost, onDone } = props
  const isJson = type.kind === 'json'
  // Fixed at mount, as the text that later ones are compared with. JSON is compared in its
  // indented form: {"a":1} is laid out on several lines, and saving it untouched is no edit,
  // although it differs from initial.
  const [unchanged] = useState(() => (isJson && prettyJson(initial ?? '')) || (initial ?? ''))
  const [text, setText] = useState(unchanged)
  const [error, setError] = useState<string>()
  const editor = useRef<HTMLDivElement>(null)
  const choices = choicesOf(type, initial)

  const isOver = useRef(false)
  function close() {
    isOver.current = true
    // Asked before the parent removes the editor, since the focus is lost with the element.
    onDone(editor.current?.contains(document.activeElement) ?? false)
  }

  /** Stages the value. Returns the reason when that is not possible. */
  function stage(value: string | null): string | undefined {
    const invalid = isJson && checkDraft('json', type.name, undefined, value).error
    if (invalid) return invalid
    try {
      // A NULL field starts as an empty text, so saving it untouched has to stage the empty
      // string. For other values an equal text stages nothing.
      if (value !== unchanged || initial === null) onSave(value)
      return undefined
    } catch (cause) {
      return errorText(cause)
    }
  }

  /** Stages the value and closes the editor. Returns false, and stays open, when that is not possible. */
  function save(value: string | null): boolean {
    const refusal = stage(value)
    if (refusal === undefined) close()
    else setError(refusal)
    return refusal === undefined
  }

  // Does not go through save when nothing was typed, or a NULL that was only looked at would
  // become an empty string. As an effect event it sees the latest text, although the effects that
  // call it are set up once.
  const finish = useEffectEvent(() => {
    if (text !== unchanged) return save(text)
    close()
    return true
  })
  useEffect(() => offerToFinish(() => finish()), [])

  // Keeps what was typed when the editor is removed, by another panel or a step to another row.
  const keep = useEffectEvent(() => {
    if (isOver.current || text === unchanged) return
    // The editor is already going, so a refusal can no longer be shown here and is passed on with
    // the text.
    const refusal = stage(text)
    if (refusal !== undefined) onLost(text, refusal)
  })
  useEffect(() => () => keep(), [])
  useEffect(() => {
    // As in the grid, a click elsewhere takes what was typed. This runs before the click selects another row.
    const leave = ({ target }: PointerEvent) => {
      // A press inside the same panel, such as on a copy button, leaves the editor open.
      const panel = editor.current?.closest('aside')
      if (target instanceof Node && panel && !panel.contains(target)) finish()
    }
    window.addEventListener('pointerdown', leave, true)
    return () => window.removeEventListener('pointerdown', leave, true)
  }, [])

  function useKey(event: KeyboardEvent) {
    const { key, shiftKey, ctrlKey, metaKey } = event
    // This Enter or Escape belongs to the input method, which is still composing a character.
    if (event.nativeEvent.isComposing) return
    if (key === 'Escape') close()
    else if (key === 'Enter' && (ctrlKey || metaKey)) save(text)
    else if (key === 'Enter' && !shiftKey && !isJson && !text.includes('\n')) save(text)
    else return
    // The key is used up: the text area gets no line break, and handlers further out do not act on
    // it too.
    event.preventDefault()
    event.stopPropagation()
  }

  // Only a hint while typing. It does not stop a save, and gives way to the error of a refused
  // one.
  const fault = error === undefined && text !== unchanged ? valueFault(type, text) : undefined
  return (
    <div ref={editor} className="mt-1 flex flex-col gap-1.5">
      {choices ? (
        <div className="flex flex-wrap gap-1">
          {choices.map((choice) => (
            <Button
              key={choice}
              type="button"
              size="xs"
              aria-pressed={initial !== null && isSame(type, choice, initial)}
              onClick={() => save(choice)}
              className="max-w-full font-mono"
            >
              <span className="truncate">{choice}</span>
            </Button>
          ))}
        </div>
      ) : (
        <ValueArea
          autoFocus={takesFocus}
          aria-label={`${name} value`}
          aria-invalid={error !== undefined || fault !== undefined}
          rows={isJson || text.includes('\n') || text.length > LONGEST_LINE ? 6 : 2}
          value={text}
          onValue={(typed) => {
            setText(typed)
            // The refusal was about the former text.
            setError(undefined)
          }}
          onFocus={({ target }) => target.select()}
          onKeyDown={useKey}
          className="resize-y"
        />
      )}
      {error !== undefined && <FieldError className="wrap-anywhere">{error}</FieldError>}
      {fault !== undefined && <Hint>{fault}</Hint>}
      <div className="flex items-center gap-1">
        <Button
          type="button"
          variant="ghost"
          size="xs"
          title="Set to SQL NULL"
          onClick={() => save(null)}
          className="-ml-1.5"
        >
          Set NULL
        </Button>
        <span className="flex-1" />
        <Button type="button" variant="ghost" size="xs" onClick={close}>
          Cancel
        </Button>
        {!choices && (
          <Button type="button" size="xs" onClick={() => save(text)}>
            Save
          </Button>
        )}
      </div>
    </div>
  )
}

function choicesOf({ kind, labels }: CellType, initial: string | null) {
  if (kind === 'bool') return boolWordsOf(initial)
  return kind === 'enum' ? labels : undefined
}

/**
 * Booleans are compared by meaning, since the stored word may be spelled differently from the
 * choice.
 */
function isSame({ kind }: CellType, choice: string, text: string): boolean {
  return kind === 'bool' ? parseBool(choice) === parseBool(text) : choice === text
}
