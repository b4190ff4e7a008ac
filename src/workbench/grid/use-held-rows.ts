import { useEffect } from 'react'
import { offerToFinish } from '../store/tables/open-editor'

/**
 * Keeps the rows while something is open that is about them: others, for which the user asked before, come when it
 * closes. Otherwise it would close while the user types, and the rest would go to the cell behind it.
 */
export function useHeldRows(isOpen: boolean): void {
  useEffect(() => (isOpen ? offerToFinish(() => true) : undefined), [isOpen])
}
