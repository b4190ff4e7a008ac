// The cells that finding and replacing goes through, with the texts from which their changes start.

import { dialectFor } from '../../shared/engines/sql-dialect'
import { minifyJson } from '../cells/json-document'
import { baseType } from '../cells/type-name'
import { pkValuesFromRow, rowKeyOf } from '../edits/row-key-of'
import type { CellText } from '../grid/cell-display'
import { isStagedCell } from '../grid/display-rows'
import type { GridModel } from '../grid/grid-model'
import type { GridCell } from '../grid/selection-range'
import { ipc } from '../ipc'
import { useSession } from '../store/use-session'
import { tablePkNames } from '../tables/table-key'

/**
 * Both lists run in step: `texts[i]` is the text of `cells[i]`.
 */
export interface SearchedCells {
  readonly cells: readonly GridCell[]
  readonly texts: readonly CellText[]
}

export async function searchedCells(
  grid: GridModel,
  cols: readonly number[],
): Promise<SearchedCells> {
  const cells: GridCell[] = []
  // Row by row, and within a row in the order of `cols`; rows staged for deletion are left out.
  for (const [row, { status }] of grid.rows.entries()) {
    if (status === 'deleted') continue
    for (const col of cols) cells.push({ row, col })
  }
  const documents = new Map<number, Documents>()
  // One query for each such column, one after the other.
  for (const col of cols) {
    if (isReadAsDocument(grid, col)) documents.set(col, await readDocuments(grid, col))
  }
  const texts = cells.map((cell) => {
    const { row, col } = cell
    const isLoaded = !isStagedCell(grid.rows[row]!, col)
    // A staged cell keeps the user's own text; the server still has the old one.
    const text = isLoaded ? documents.get(col)?.(grid.rows[row]!.originalIndex) : undefined
    // Null falls through like undefined: an empty document, or a row that the query did not find,
    // gets the grid's text.
    return text ?? grid.textAt(row, col)
  })
  return { cells, texts }
}

type Documents = (resultRow: number) => CellText

/** Such values were taken apart on their way here, which changed long numbers in them. */
function isReadAsDocument({ result }: GridModel, col: number): boolean {
  // A single value that is not a string is enough to read the whole column again.
  return (
    /^jsonb?$/.test(baseType(result.columns[col]?.dataTypeName)) &&
    result.rows.some((row) => row[col] !== null && typeof row[col] !== 'string')
  )
}

/** As the grid writes them, and with every digit. */
async function readDocuments({ tab, result }: GridModel, col: number): Promise<Documents> {
  const { tableSchema = '', tableName = '' } = tab
  const { schema, activeConfig } = useSession.getState()
  const { quoteIdent, qualify, textCast } = dialectFor(activeConfig?.engine)
  const pkNames = tablePkNames(schema, tableSchema, tableName)
  // An empty key stands in for a missing one, so that `keys` keeps the indexes of `result.rows`.
  const keys = result.rows.map((row) => pkValuesFromRow(result.columns, row, pkNames) ?? {})
  const params = keys.flatMap((key) => pkNames.map((name) => key[name]))
  // Numbered in the order of `params`: with two key columns, the row at index 1 gets `($3, $4)`.
  const places = keys.map(
    (_, at) => `(${pkNames.map((_, part) => `$${at * pkNames.length + part + 1}`).join(', ')})`,
  )
  const key = pkNames.map(quoteIdent).join(', ')
  const document = textCast(quoteIdent(result.columns[col]!.name))
  const sql = `SELECT ${key}, ${document} FROM ${qualify(tableSchema, tableName)} WHERE (${key}) IN (${places.join(', ')})`
  const found = await ipc.query.run(sql, params, { internal: true })
  const texts = new Map(
    found.rows.map((row) => {
      // The document comes right after the key columns.
      const text = row[pkNames.length] as string | null
      const pkValues = pkValuesFromRow(found.columns, row, pkNames) ?? {}
      return [rowKeyOf(pkValues), text === null ? null : (minifyJson(text) ?? text)]
    }),
  )
  // Looked up by key, since the server may return the rows in another order. `row` is an index
  // into the result, not into the grid's rows.
  return (row) => texts.get(rowKeyOf(keys[row]!))
}
