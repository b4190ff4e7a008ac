import { useWorkbench } from '../store/use-workbench'

/** Empties the details panel when it shows a row of this tab. */
export function clearInspected(tabId: string): void {
  const { inspectedRow, setInspectedRow } = useWorkbench.getState()
  if (inspectedRow?.tabId === tabId) setInspectedRow(null)
}
