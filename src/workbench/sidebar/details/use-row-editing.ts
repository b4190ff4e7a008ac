// How the fields of a row are changed. Like the grid, this only stages; the commit writes.

import type { Row } from '../../../shared/results/query-result'
import { byteaEditable } from '../../grid/cells/binary-text'
import { typeOfValue, type CellType } from '../../grid/cells/cell-type'
import { readExactText } from '../../grid/cells/exact-text'
import { baseType } from '../../grid/cells/type-name'
import { useCellTypes } from '../../grid/cells/use-cell-types'
import type { CellText } from '../../grid/cell-display'
import { isWritable } from '../../grid/is-writable'
import { activeTab } from '../../store/tabs/patch-tab'
import { samePlaces } from '../../store/tables/same-places'
import { useSession } from '../../store/use-session'
import type { WorkbenchTab } from '../../store/session/workbench-tab'
import type { DetailsRow } from './details-row'

export interface RowEditing {
  typeOf(col: number): CellType | undefined // undefined where the value cannot be typed
  /** The text from which a change starts. */
  read(col: number): CellText | Promise<CellText>
  /**
   * Stages a value that was typed for the row as `seen`. Throws an error with the reason when it cannot be staged.
   */
  stage(col: number, value: string | null, seen: Row): void
}

/** Undefined when the row cannot be changed here. */
export function useRowEditing(
  tab: WorkbenchTab,
  { columns, texts, staged, stored }: DetailsRow,
): RowEditing | undefined {
  const canWrite = useSession((session) => isWritable(session, tab))
  const types = useCellTypes(tab, columns)
  if (!canWrite || !stored) return undefined
  return {
    typeOf(col) {
      const type = types[col] && typeOfValue(types[col], texts[col])
      const isUnreadable = type?.kind === 'bytea' && !byteaEditable(texts[col] ?? null)
      return isUnreadable || type?.isSetByServer ? undefined : type
    },
    read(col) {
      const { name = '', dataTypeName } = columns[col] ?? {}
      const isInexact = /^jsonb?$/.test(baseType(dataTypeName)) && !staged.has(name)
      return isInexact && typeof texts[col] === 'string'
        ? readExactText(tab, stored.result, stored.index, col)
        : texts[col]
    },
    stage(col, value, seen) {
      const session = useSession.getState()
      // In other rows, the same index would be another row.
      if (!samePlaces(activeTab(session)?.queryResult, stored.result)) {
        throw new Error('the rows have changed meanwhile — edit the value again')
      }
      session.updateCell(stored.index, col, value, seen)
    },
  }
}
