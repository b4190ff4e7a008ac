import { baseType } from '../../grid/cells/type-name'
import { formatRows } from '../../grid/copy-formats'
import type { DetailsRow } from './details-row'
import type { DetailsMasking } from './use-details-masking'

/** One member for each column, masked where the row is. */
export function rowAsJson(
  { columns, row, texts, staged, isNew }: DetailsRow,
  masking: DetailsMasking,
): string {
  const values = columns.map(({ name, dataTypeName }, col) => {
    if (masking.isHidden(col)) return masking.show(col, texts[col])
    const isTyped = isNew || staged.has(name)
    return isTyped && /^jsonb?$/.test(baseType(dataTypeName)) ? texts[col] : row[col]
  })
  const list = formatRows('json', columns, [values], [...columns.keys()])
  return list.slice(2, -2).replace(/^ {2}/gm, '') // the record without the list around it
}
