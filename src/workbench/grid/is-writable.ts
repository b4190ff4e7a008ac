// May the rows of this grid be changed? The staged edits check the same before they take anything.

import { engineCaps } from '../../shared/engines/engine-caps'
import type { Session } from '../store/session/session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { tablePkNames } from '../store/tables/table-key'

export function isWritable(
  { editMode, activeConfig, schema }: Session,
  { kind, tableSchema, tableName }: WorkbenchTab,
): boolean {
  return (
    kind === 'table' &&
    editMode &&
    !activeConfig?.readOnly &&
    engineCaps(activeConfig?.engine).rowEdits &&
    Boolean(tableSchema && tableName) &&
    tablePkNames(schema, tableSchema ?? '', tableName ?? '').length > 0
  )
}
