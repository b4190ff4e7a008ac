/*
 * Draws the table of a result in a box whose height is worked out from the number of rows, so that
 * longer tables scroll inside it. Each column is turned into one for the data table, with its
 * texts passed through the presentation helper.
 */
import { withoutAddresses } from '../../store/presentation/host-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from '../../ui/row-window'
import type { HealthTable } from './health-result'

const ROWS_IN_SIGHT = 10
const SCROLL_BAR_PX = 4

type Texts = HealthTable['rows'][number]

/** The figures behind a result. It is as high as its rows, up to ten of them. */
export function ResultTable({ table, label }: { table: HealthTable; label: string }) {
  const { columns, rows } = table
  const presenting = usePresenting()
  if (rows.length === 0) return null
  return (
    <div
      className="flex overflow-hidden rounded-sm border border-line"
      style={{ height: tableHeight(rows.length) }}
    >
      <DataTable
        ariaLabel={label}
        columns={columns.map((column) => shownColumn(column, presenting))}
        rows={rows}
        rowKey={(_row, index) => index}
        rowNumbers={false}
        stripeFill={false}
      />
    </div>
  )
}

export function tableHeight(rowCount: number): number {
  // Three rows give the header, the scroll bar and three row heights; 25 rows count as ten.
  return HEADER_HEIGHT_PX + SCROLL_BAR_PX + Math.min(rowCount, ROWS_IN_SIGHT) * ROW_HEIGHT_PX
}

function shownColumn(
  { key, ...column }: HealthTable['columns'][number],
  presenting: boolean,
): DataTableColumn<Texts> {
  // Cell and tooltip share this function, so the tooltip cannot reveal what the cell leaves out. A
  // row without this key gives an empty text.
  const textOf = (row: Texts) => withoutAddresses(presenting, row[key] ?? '')
  return { key, ...column, render: textOf, titleOf: textOf }
}
