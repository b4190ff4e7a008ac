import { baseType } from '../../grid/cells/type-name'
import { formatRows } from '../../grid/copy-formats'
import type { DetailsRow } from './details-row'
import type { DetailsMasking } from './use-details-masking'

/** The row as a JSON object with one member for each column. Values that the panel masks are masked here, too. */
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
