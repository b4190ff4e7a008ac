import { useRef, type ComponentProps, type KeyboardEvent } from 'react'
import { cn } from './cn'

export interface InlineEditProps extends ComponentProps<'input'> {
  label: string
  selectionEnd?: number // how much of the text is selected at first; else all of it
  onEnd: (text: string | undefined) => void // undefined: it stays as it was
}

/** A name that is edited in its place. Enter and a click elsewhere accept the new name, Esc keeps the old one. */
export function InlineEdit({ label, selectionEnd, onEnd, className, ...input }: InlineEditProps) {
  const isOver = useRef(false)

  function end(text: string | undefined) {
    if (isOver.current) return // the field loses the focus once more when it goes
    isOver.current = true
    onEnd(text)
  }

  function endWithKeys(event: KeyboardEvent<HTMLInputElement>) {
    event.stopPropagation()
    if (event.key === 'Enter') end(event.currentTarget.value)
    else if (event.key === 'Escape') end(undefined)
    else return
    event.preventDefault()
  }

  return (
    <input
      ref={(field) => {
        if (!field || document.activeElement === field) return
        field.focus()
        field.setSelectionRange(0, selectionEnd ?? field.value.length)
      }}
      aria-label={label}
      spellCheck={false}
      autoComplete="off"
      onKeyDown={endWithKeys}
      onBlur={(event) => end(event.currentTarget.value)}
      className={cn(
        'min-w-12 rounded-xs bg-field px-1 text-fg inset-ring inset-ring-accent outline-none placeholder:text-fg-3',
        className,
      )}
      {...input}
    />
  )
}
