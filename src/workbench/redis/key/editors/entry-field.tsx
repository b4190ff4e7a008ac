import type { KeyboardEvent } from 'react'
import { ValueArea, type ValueAreaProps } from '../../../grid/cells/value-area'
import { cn } from '../../../ui/cn'

/** A field of several lines, in which Ctrl+Enter or Cmd+Enter submits its form. */
export function LongEntryField(area: ValueAreaProps) {
  function submit(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    event.currentTarget.form?.requestSubmit()
  }
  return <ValueArea onKeyDown={submit} {...area} />
}

/**
 * A field of one line that keeps the line breaks of what is pasted or edited, where an input of the browser drops
 * them. Enter submits its form, Shift+Enter begins a line.
 */
export function EntryField({ className, ...area }: ValueAreaProps) {
  function submit(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    event.currentTarget.form?.requestSubmit()
  }
  return (
    <ValueArea
      ref={goOnBehindText}
      rows={1}
      onKeyDown={submit}
      className={cn('field-sizing-content max-h-28 resize-none', className)}
      {...area}
    />
  )
}

/** Puts the caret behind the text that a field has when it is shown again. */
function goOnBehindText(field: HTMLTextAreaElement | null): void {
  field?.setSelectionRange(field.value.length, field.value.length)
}
