import { useEffectEvent, useLayoutEffect, useRef, type KeyboardEvent } from 'react'
import { matchesBinding } from '../../shared/keymap/match-chord'
import { useSession } from '../store/use-session'
import type { Caret } from '../store/use-workbench'
import { Loading } from '../ui/loading'
import { editorLineHeight } from './editor-line-height'
import { handOver } from './hand-over'
import { useEditorFocus } from './use-editor-focus'

export interface PlainEditorProps {
  value: string
  onChange?: (text: string) => void
  onCaret?: (caret: Caret) => void
  onRun?: () => void
  onRunAll?: () => void
  readOnly?: boolean
  ariaLabel?: string
  tabId?: string
  fontSize?: number // of the settings, unless given
  focusNonce?: number
}

const LONG_TEXT = 50_000 // characters; the browser takes a second to lay out a megabyte in a field

/** Stands in for the code editor until that has been loaded. */
export function PlainEditor(props: PlainEditorProps) {
  if (props.value.length <= LONG_TEXT) return <PlainField {...props} />
  return <Loading className="min-h-0">Loading editor…</Loading>
}

/** Takes the typing. The code editor goes on at the same place. */
function PlainField(props: PlainEditorProps) {
  const { value, onChange, onCaret, tabId, focusNonce = 0 } = props
  const { readOnly = false, ariaLabel = 'SQL editor' } = props
  const settingsFontSize = useSession((session) => session.settings.editorFontSize)
  const fontSize = props.fontSize ?? settingsFontSize
  const field = useRef<HTMLTextAreaElement>(null)
  // A field has \n at its line ends, whatever the text has.
  const lineEnd = value.includes('\r\n') ? '\r\n' : '\n'
  const textUpTo = (end?: number) => field.current!.value.slice(0, end).replaceAll('\n', lineEnd)

  function tellCaret() {
    const { selectionStart, selectionEnd } = field.current!
    const [start, end, bufferLength] = [selectionStart, selectionEnd, undefined].map(
      (at) => textUpTo(at).length,
    ) as [number, number, number]
    onCaret?.({ cursorOffset: end, selectionStart: start, selectionEnd: end, bufferLength })
  }

  function runWithKeys(event: KeyboardEvent) {
    const runs = { runQuery: props.onRun, runQueryAll: props.onRunAll }
    for (const id of ['runQuery', 'runQueryAll'] as const) {
      if (!runs[id] || !matchesBinding(event, id)) continue
      event.preventDefault()
      event.stopPropagation()
      runs[id]()
    }
  }

  const leave = useEffectEvent((shown: HTMLTextAreaElement) => handOver(shown, tabId, lineEnd))

  useLayoutEffect(() => {
    const shown = field.current!
    shown.setSelectionRange(0, 0)
    return () => leave(shown)
  }, [tabId])

  useEditorFocus({ box: field, tabId, focusNonce }, () => field.current?.focus())

  return (
    <textarea
      ref={field}
      data-work
      value={value}
      onChange={() => {
        onChange?.(textUpTo())
        tellCaret()
      }}
      onSelect={tellCaret}
      onKeyDown={runWithKeys}
      readOnly={readOnly}
      aria-label={ariaLabel}
      spellCheck={false}
      wrap="off"
      style={{ fontSize, lineHeight: `${editorLineHeight(fontSize)}px` }}
      className="block size-full resize-none bg-background py-2 pl-13 font-mono outline-none"
    />
  )
}
