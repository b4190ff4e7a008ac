// What Apply would run for the staged edits of a table, or why they cannot be put into SQL.

import { errorText } from '../../../shared/errors/error-text'
import { structureEditCount, type StructureEdits } from '../../store/structure/structure-edits'
import { buildAlterPlan, formatPlan, type StructurePlan } from '../ddl/structure-plan'
import type { CatalogColumn } from '../read-structure'
import { changesOfEdits } from './changes-of-edits'

/**
 * The state tells which fields exist, so a caller has to check for 'ready' before it can read plan
 * or sql.
 */
export type EditPlan =
  | { readonly state: 'nothing' }
  | { readonly state: 'refused'; readonly message: string }
  | { readonly state: 'ready'; readonly plan: StructurePlan; readonly sql: string }

export function planOfEdits(
  schema: string,
  table: string,
  columns: readonly CatalogColumn[],
  edits: StructureEdits,
): EditPlan {
  // Without this check an empty set of edits would go through the plan builder.
  if (structureEditCount(edits) === 0) return { state: 'nothing' }
  try {
    // Both the conversion of the edits and the building of the plan are inside the try, so an
    // error thrown by either becomes the message of a refusal.
    const plan = buildAlterPlan(schema, table, changesOfEdits(schema, columns, edits))
    return { state: 'ready', plan, sql: formatPlan(plan) }
  } catch (error) {
    return { state: 'refused', message: errorText(error) }
  }
}
