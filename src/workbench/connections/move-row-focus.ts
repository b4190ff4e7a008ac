import type { KeyboardEvent } from 'react'
import { arrowTarget } from '../ui/arrow-target'

/** Moves the focus with the arrow keys among the connections, which are marked `data-row`. */
export function moveRowFocus(event: KeyboardEvent<HTMLElement>): void {
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-row]')]
  const position = rows.indexOf(event.target as HTMLElement)
  const next =
    position < 0
      ? undefined
      : arrowTarget(event.key, ['ArrowUp', 'ArrowDown'], position, rows.length)
  if (next === undefined) return
  event.preventDefault()
  rows[next]?.focus()
}
