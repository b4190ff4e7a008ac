import { useRef, type KeyboardEvent } from 'react'
import { useSession } from '../../store/use-session'

/** The title of a tab while it is changed: Enter and a click elsewhere keep the new one, Esc the old one. */
export function RenameTabField({
  id,
  title,
  onDone,
}: {
  id: string
  title: string
  onDone: () => void
}) {
  const isOver = useRef(false)

  function end(newTitle: string | undefined) {
    if (isOver.current) return
    isOver.current = true
    if (newTitle !== undefined && newTitle !== title) useSession.getState().renameTab(id, newTitle)
    onDone()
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
        const dot = title.lastIndexOf('.')
        field.setSelectionRange(0, dot > 0 ? dot : title.length)
      }}
      aria-label="Title"
      defaultValue={title}
      spellCheck={false}
      onKeyDown={endWithKeys}
      onBlur={(event) => end(event.currentTarget.value)}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      className="field-sizing-content max-w-36 min-w-12 rounded-xs bg-field px-1 text-fg inset-ring inset-ring-accent outline-none"
    />
  )
}
