import type { KeyboardEvent } from 'react'
import type { TreeHandle } from './tree'

/** Handles the keys of the search box above a tree: the arrow key leads to the rows, and Enter opens the first. */
export function enterTree(event: KeyboardEvent, tree: TreeHandle | null, rowCount: number): void {
  if (event.nativeEvent.isComposing || rowCount === 0) return
  if (event.key === 'ArrowDown') tree?.enter()
  else if (event.key === 'Enter') tree?.activateFirst()
  else return
  event.preventDefault()
}
