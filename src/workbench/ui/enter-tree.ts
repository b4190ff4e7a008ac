import type { KeyboardEvent } from 'react'
import type { TreeHandle } from './tree'

/** Leads from the search box above a tree into what it found: the arrow key to its rows, Enter to the first. */
export function enterTree(event: KeyboardEvent, tree: TreeHandle | null, rowCount: number): void {
  if (event.nativeEvent.isComposing || rowCount === 0) return
  if (event.key === 'ArrowDown') tree?.enter()
  else if (event.key === 'Enter') tree?.activateFirst()
  else return
  event.preventDefault()
}
