/*
 * Draws the result of a notebook cell: a table where there are columns, or one line of title and
 * detail where there are none. Values reach the table through `useShownColumns`, which masks them
 * before they are cut, so the cell and its hover text both start from the masked text. A note
 * below tells what is left out and offers the script in a new tab, and `mayWrite` decides whether
 * it runs there.
 */
import { useMemo } from 'react'
import { maskValue } from '../../../shared/masking/mask-value'
import type { QueryResult, Row } from '../../../shared/results/query-result'
import { hasUnknownCall } from '../../../shared/sql/function-calls'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { isNumericTypeName } from '../../base/column-type-class'
import { cellTitle, MAX_CELL_CHARS, onOneLine } from '../../grid/cell-display'
import { commandDetail, commandTitle } from '../../results/statement-summary'
import { MAX_SHOWN_ROWS, openInTab } from '../../store/workspace/use-notebook'
import { detectMaskedColumns, NO_MASKS } from '../../store/presentation/detect-masked-columns'
import { usePresentation } from '../../store/presentation/presentation-config'
import { statementWrites } from '../../store/safe-mode/safe-mode-decision'
import { cellToText } from '../../store/tables/cell-to-text'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { DataTable, type DataTableColumn } from '../../ui/data-table'

/**
 * Added up, these give the height of the table's box. Three rows make 26 + 3 × 24 + 10 + 2 = 110
 * px. An empty result counts as one row, 62 px, and from ten rows on the box stays at 278 px and
 * the rest scrolls.
 */
const ROW_PX = 24
const HEADER_PX = 26
const SCROLLBAR_PX = 10
const BORDERS_PX = 2
const ROWS_IN_SIGHT = 10
/**
 * With 40 columns each finds its own width; with 41 all get `COLUMN_PX` and the table is told that
 * widths are fixed.
 */
const MANY_COLUMNS = 40 // of which only those in sight are drawn
const COLUMN_PX = 160

export interface CellResultProps {
  result: QueryResult
  resultCount: number // of the whole run
  sql: string // of the cell
}

/** The first rows of what a cell read. */
export function CellResult({ result, resultCount, sql: script }: CellResultProps) {
  // `sql` comes with the result and feeds the summary line, while `script` is the whole cell and
  // goes to the tab.
  const { columns, rows, rowCount, command, sql, truncated } = result
  const engine = useSession((session) => session.activeConfig?.engine)
  // The tab runs the cell again to show the whole result, unless the cell may write.
  const runs = useMemo(() => !mayWrite(script, engine), [script, engine])
  const shownColumns = useShownColumns(result)
  // Parts that do not apply are false and drop out; an empty list hides the button too. A
  // statement without columns can still count many rows, hence the test on `columns`.
  const note = [
    resultCount > 1 && `Last of ${resultCount} results.`,
    rowCount > MAX_SHOWN_ROWS && columns.length > 0
      ? `Showing first ${MAX_SHOWN_ROWS} of ${rowCount.toLocaleString('en-US')} rows.`
      : truncated && 'Result hit the row limit.',
  ].filter(Boolean)
  return (
    <div className="flex flex-col">
      {columns.length === 0 ? (
        <p className="px-2.5 pt-2 text-12 text-fg-2">
          {commandTitle(command, sql)} · {commandDetail(command, rowCount, engine, sql)}
        </p>
      ) : (
        <div
          style={{
            height:
              HEADER_PX +
              Math.min(Math.max(rows.length, 1), ROWS_IN_SIGHT) * ROW_PX +
              SCROLLBAR_PX +
              BORDERS_PX,
          }}
          className="mt-2 flex overflow-hidden rounded-sm border border-line"
        >
          <DataTable
            ariaLabel="Result"
            columns={shownColumns}
            rows={rows}
            rowKey={(_, index) => index}
            fixedWidths={columns.length > MANY_COLUMNS}
            stripeFill={false}
          />
        </div>
      )}
      {note.length > 0 && (
        <div className="flex min-h-7 items-center gap-2 pt-1 pl-2.5 text-12 text-fg-2">
          <span>{note.join(' ')}</span>
          <Button
            type="button"
            variant="link"
            className="text-12"
            title={`${runs ? 'Run' : 'Open'} this cell in a new editor tab`}
            disabled={script.trim() === ''}
            onClick={() => openInTab(script, { runs })}
          >
            Open in a tab
          </Button>
        </div>
      )}
    </div>
  )
}

/** Whether the cell may write. Calls of the user's own functions count, since nobody knows what they do. */
function mayWrite(script: string, engine: string | undefined): boolean {
  // One such statement is enough to keep the whole script from running by itself.
  return splitSqlStatements(script, engine).some(
    (statement) => statementWrites(statement, engine) || hasUnknownCall(statement, engine),
  )
}

/** Personal data is masked as it is in the grid. */
function useShownColumns({ columns, rows }: QueryResult): DataTableColumn<Row>[] {
  const { active, style, rules } = usePresentation()
  return useMemo(() => {
    // Masks are looked up by column position, as the values of a row are.
    const masks = active ? detectMaskedColumns(columns, rows, rules) : NO_MASKS
    const textOf = (row: Row, index: number) => {
      const text = cellToText(row[index])
      const mask = masks.get(index)
      return mask && text !== null ? maskValue(text, mask.kind, style) : text
    }
    // The position is the key because names may repeat, as in `SELECT 1 AS a, 2 AS a`.
    return columns.map(({ name, dataTypeName }, index) => ({
      key: String(index),
      label: name,
      title: `${name} ${dataTypeName}`,
      ...(columns.length > MANY_COLUMNS && { width: COLUMN_PX }),
      ...(isNumericTypeName(dataTypeName) && { align: 'right' as const }),
      render(row) {
        const text = textOf(row, index)
        // Cut only after masking, so that the mask works on the whole value and not on its first
        // part.
        return text === null ? null : onOneLine(text.slice(0, MAX_CELL_CHARS))
      },
      titleOf: (row) => cellTitle(textOf(row, index)),
    }))
  }, [columns, rows, active, style, rules])
}
