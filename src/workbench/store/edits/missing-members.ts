// Which staged values are no member of their ENUM or SET column, and would be saved as another one? MySQL takes
// the text 2 for the second member, in strict mode too.

import type { SessionGet } from '../session/session'
import { isPlaceOfMember } from '../tables/member-labels'
import { ownValue } from '../../base/own-value'
import { tableColumns } from '../tables/table-key'
import type { PendingEdit } from '../session/pending-edit'

export function findMissingMembers(
  get: SessionGet,
  edits: readonly PendingEdit[],
): { message: string; editIds: string[] } | undefined {
  const { activeConfig, schema } = get()
  const [first] = edits // all edits of a tab are of one table
  if (activeConfig?.engine !== 'mysql' || !first) return undefined
  const columns = tableColumns(schema, first.schema, first.table).filter(({ dataType }) =>
    /^(?:enum|set)\(/i.test(dataType),
  )
  for (const column of columns) {
    const { name, dataType } = column
    const valueOf = (edit: PendingEdit) => {
      if (edit.kind === 'insert') return ownValue(edit.values, name)
      return edit.kind === 'update' && edit.column === name ? edit.newValue : undefined
    }
    const wrong = edits.filter((edit) => isPlaceOfMember(column, valueOf(edit)))
    if (!wrong[0]) continue
    const message = `"${valueOf(wrong[0])}" is none of the values that ${name} can hold: ${dataType}. Nothing was saved.`
    return { message, editIds: wrong.map((edit) => edit.id) }
  }
  return undefined
}
