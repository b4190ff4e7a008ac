import { useState } from 'react'
import { plural } from '../../../shared/plural'
import { clearGridMessage, showGridError } from '../cells/grid-messages'
import { stagedIn, stageWrites } from '../cells/stage-cells'
import { pastedCells } from '../copied-cells'
import { isThere } from '../display-rows'
import type { GridModel } from '../grid-model'
import { mayEdit } from '../may-edit'
import { positionOf, selectedCells, type GridCell } from '../selection-range'
import { useGridCommand } from '../use-grid-command'
import { useHeldRows } from '../use-held-rows'
import { errorText } from '../../../shared/errors/error-text'
import { samePlaces } from '../../store/tables/same-places'
import { useSession } from '../../store/use-session'
import { FindReplaceDialog } from './find-replace-dialog'
import { PasteOverflowDialog } from './paste-overflow-dialog'
import { describePasteNotes, planPaste, type PastePlan } from './paste-plan'
import type { FindOptions } from './replace-texts'
import { SetValueDialog } from './set-value-dialog'

type Question =
  | { readonly about: 'value' }
  | { readonly about: 'replacing'; readonly col: number | undefined }
  | { readonly about: 'new-rows'; readonly plan: PastePlan }

const NOTHING_TYPED: FindOptions = {
  find: '',
  replace: '',
  caseSensitive: false,
  wholeCell: false,
  regex: false,
}

/** Changes many cells at once: one value for all, a text replaced everywhere, a pasted block. */
export function BulkEditing({ grid }: { grid: GridModel }) {
  const { anchor, range, columns, result, writable, refocus } = grid
  const [asked, setAsked] = useState<(Question & { result: GridModel['result'] }) | null>(null)
  const [options, setOptions] = useState(NOTHING_TYPED)
  // A question holds only for the rows it was asked about: in other rows, its cells are others.
  const question = asked && samePlaces(asked.result, result) && writable ? asked : null
  useHeldRows(question !== null)
  const ask = (about: Question) => setAsked({ ...about, result })

  function close() {
    setAsked(null)
    refocus()
  }

  useGridCommand(grid, 'setValue', () => {
    if (writable) ask({ about: 'value' })
    return writable
  })
  useGridCommand(grid, 'findAndReplace', () => {
    if (writable) ask({ about: 'replacing', col: anchor?.col })
    return writable
  })
  useGridCommand(grid, 'paste', (cell, { text = '' }) => {
    if (text === '' || !mayEdit(grid)) return false
    try {
      const plan = pastePlan(grid, cell, text)
      if (plan.overflow.length > 0) ask({ about: 'new-rows', plan })
      else paste(grid, plan, { withNewRows: false })
    } catch (error) {
      showGridError(grid.tab.id, errorText(error))
    }
    return true
  })

  switch (question?.about) {
    case undefined:
      return null
    case 'value': {
      const cells = selectedCells(anchor, range, columns)
      return (
        <SetValueDialog
          cellCount={cells.length}
          columnLabel={columnLabel(grid)}
          onApply={(value) =>
            stageWrites(
              grid,
              cells.map((cell) => ({ ...cell, value })),
              { verb: 'Set value', seen: question.result },
            )
          }
          onClose={close}
        />
      )
    }
    case 'replacing':
      return (
        <FindReplaceDialog
          grid={grid}
          col={question.col}
          options={options}
          onOptions={setOptions}
          onClose={close}
        />
      )
    case 'new-rows': {
      const { plan } = question
      return (
        <PasteOverflowDialog
          extraRows={plan.overflow.length}
          fittingCells={plan.writes.length}
          note={describePasteNotes(plan, true)}
          onPaste={(how) => paste(grid, plan, how)}
          onClose={close}
        />
      )
    }
  }
}

function pastePlan(grid: GridModel, { row, col }: GridCell, text: string): PastePlan {
  const { range, columns, rows, result } = grid
  const isAllSelected =
    range?.r0 === 0 &&
    range.p0 === 0 &&
    range.r1 === rows.length - 1 &&
    range.p1 === columns.length - 1
  return planPaste({
    block: pastedCells(text),
    anchor: isAllSelected
      ? { row: 0, pos: 0 }
      : { row, pos: Math.max(0, positionOf(columns, col)) },
    range,
    visibleCols: columns.map(({ originalIndex }) => originalIndex),
    rows: rows.flatMap((row, index) => (isThere(row) ? index : [])),
    typeOf: (index) => result.columns[index]?.dataTypeName,
  })
}

function paste(grid: GridModel, plan: PastePlan, { withNewRows }: { withNewRows: boolean }): void {
  const { result, tab } = grid
  const endings: (string | undefined)[] = []
  const before = stagedIn(grid)
  clearGridMessage()
  try {
    if (withNewRows) {
      const added = useSession
        .getState()
        .insertRows(
          plan.overflow.map((values) =>
            Object.fromEntries(
              [...values].map(([col, value]) => [result.columns[col]!.name, value]),
            ),
          ),
        )
      endings.push(`${added} new ${plural(added, 'row')} staged as inserts.`)
    }
  } catch (error) {
    showGridError(tab.id, errorText(error))
    return
  }
  endings.push(describePasteNotes(plan, withNewRows))
  const ending = endings.filter((part) => part !== undefined).join(' ')
  stageWrites(grid, plan.writes, { verb: 'Pasted', ending, before })
}

/** Returns the name of the selected cell's column, or how many columns the selected block has. */
function columnLabel({ anchor, range, result }: GridModel): string {
  if (range) {
    const count = range.p1 - range.p0 + 1
    return `${count} ${plural(count, 'column')}`
  }
  return result.columns[anchor?.col ?? -1]?.name ?? 'the selection'
}
