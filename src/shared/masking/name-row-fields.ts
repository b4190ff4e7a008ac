// PostgreSQL writes a whole row as one text, such as `(1,Ada,hunter2)`. With the names of its fields it is a
// record, and what is sensitive in it can be found.

import type { ColumnMeta, RowField } from '../results/query-result'

/** For a row whose fields nobody can name. */
const HIDDEN_ROW = '•••'

/** The cell as a record, or a list of them, where its column holds whole rows; any other cell as it is. */
export function nameRowFields(
  value: unknown,
  { rowFields, dataTypeName }: Partial<Pick<ColumnMeta, 'rowFields' | 'dataTypeName'>>,
): unknown {
  if (typeof value !== 'string') return value
  if (rowFields) return value.startsWith('{') ? rowsOf(value, rowFields) : rowOf(value, rowFields)
  return dataTypeName === 'record' || dataTypeName === 'record[]' ? HIDDEN_ROW : value
}

function rowsOf(list: string, fields: readonly RowField[]): unknown {
  const rows = partsOf(list, '}')
  return rows?.map((row) => (row === undefined ? null : rowOf(row, fields))) ?? HIDDEN_ROW
}

function rowOf(row: string, fields: readonly RowField[]): unknown {
  const values = row.startsWith('(') ? partsOf(row, ')') : undefined
  if (values?.length !== fields.length) return HIDDEN_ROW
  return Object.fromEntries(
    fields.map(({ name, isRow }, index) => {
      const value = values[index] ?? null
      return [name, isRow && value !== null ? HIDDEN_ROW : value]
    }),
  )
}

/**
 * Splits a row or an array into its parts, which are undefined for NULL. A part may stand in double
 * quotes, in which a quote is doubled or escaped. Returns undefined for a text of another form.
 */
function partsOf(text: string, close: ')' | '}'): (string | undefined)[] | undefined {
  const part = close === ')' ? FIELD : ELEMENT
  const isNull = (bare: string) => bare === (close === ')' ? '' : 'NULL')
  const parts: (string | undefined)[] = []
  for (let at = 1; ; at++) {
    part.lastIndex = at
    const [, quoted, bare = ''] = part.exec(text) ?? []
    if (quoted !== undefined)
      parts.push(quoted.replace(/\\([^])|""/g, (_, sign = '"') => String(sign)))
    else parts.push(isNull(bare) ? undefined : bare)
    at = part.lastIndex
    if (text[at] === close) return at === text.length - 1 ? parts : undefined
    if (text[at] !== ',') return undefined
  }
}

const FIELD = /"((?:[^"\\]|\\[^]|"")*)"|([^"\\,()]*)/y
const ELEMENT = /"((?:[^"\\]|\\[^])*)"|([^"\\,{}]*)/y
