// Shows a row of a Redis screen in the details panel, for as long as it is selected there.

import { useEffect } from 'react'
import { useWorkbench } from '../store/use-workbench'

export interface InspectedFacts {
  readonly rowNumber: number // from 1
  readonly columnIndex: number // the column in focus
  readonly facts: readonly (readonly [name: string, typeName: string, value: unknown])[]
}

/** Build the facts in a `useMemo`: each new record is shown anew. */
export function useInspectedRow(tabId: string, row: InspectedFacts | null): void {
  useEffect(() => {
    if (!row) return
    const { rowNumber, columnIndex, facts } = row
    useWorkbench.getState().setInspectedRow({
      tabId,
      rowNumber,
      columnIndex,
      columns: facts.map(([name, dataTypeName]) => ({ name, dataTypeID: 0, dataTypeName })),
      row: facts.map(([, , value]) => value),
    })
    return () => {
      const { inspectedRow, setInspectedRow } = useWorkbench.getState()
      if (inspectedRow?.tabId === tabId) setInspectedRow(null)
    }
  }, [tabId, row])
}
