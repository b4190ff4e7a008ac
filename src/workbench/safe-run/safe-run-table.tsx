/*
 * Draws the before and after rows of a diff in a table and lets the user copy single values or
 * whole sides by menu or keys. The container is measured first, then columns are built from its
 * width, the key columns and the masks, and rows are filtered by the unchanged switch. The same
 * filtered rows feed the table, the menu and the copying, so what is copied matches what is on
 * screen. UnchangedSwitch holds no state: the parent owns the flag and passes it to both
 * components.
 */
import { useCallback, useMemo, useState, type KeyboardEvent, type MouseEvent } from 'react'
import { matchesBinding } from '../../shared/keymap/match-chord'
import { plural } from '../../shared/plural'
import { detectMaskedColumns, NO_MASKS } from '../store/presentation/detect-masked-columns'
import { usePresentation } from '../store/presentation/presentation-config'
import { ContextMenu } from '../ui/context-menu'
import { DataTable } from '../ui/data-table'
import { MenuItem } from '../ui/menu-item'
import type { SafeRunDiff, SafeRunDiffRow } from './build-safe-run-diff'
import { copyReviewedRows, copyReviewedValue, reviewedText, type Side } from './copy-reviewed'
import { buildColumns, type ReviewMasking } from './review-columns'
import { grouped } from './review-words'

/**
 * Taken off the container's width before columns are laid out: 1,000 px leaves 916 px for them.
 */
const BESIDE_PX = 84 // the row numbers, the marks and the scroll bar

export interface SafeRunTableProps {
  diff: SafeRunDiff
  keyColumns: readonly string[]
  showsUnchanged: boolean
  label: string
  empty: string
}

/** The rows that a statement changed, before and after. */
export function SafeRunTable(props: SafeRunTableProps) {
  const { diff, keyColumns, showsUnchanged, label, empty } = props
  const masking = useReviewMasking(diff)
  // Measured only when the review opens, so that columns do not change places while it is read.
  const [roomPx, setRoomPx] = useState<number>()
  // The callback must keep its identity. React calls a changed ref again with the element, which
  // would measure anew on each render and let the columns move. The call with null on unmount is
  // ignored.
  const measure = useCallback((room: HTMLElement | null) => {
    if (room) setRoomPx(room.clientWidth - BESIDE_PX)
  }, [])
  // False until the width is known, so the first render draws only the empty container that is to
  // be measured.
  const columns = useMemo(
    () => roomPx !== undefined && buildColumns({ diff, keyColumns, masking, roomPx }),
    [diff, keyColumns, masking, roomPx],
  )
  const rows = useMemo(() => visibleRows(diff, showsUnchanged), [diff, showsUnchanged])
  const [menu, setMenu] = useState<MenuPlace | null>(null)
  // The key shortcut copies one side only: the old rows if there are any, otherwise the new ones,
  // as when every row was inserted.
  const firstSide: Side = rows.some(({ before }) => before) ? 'before' : 'after'

  function openMenu(event: MouseEvent) {
    // Reads the position from the ARIA attributes of the nearest row or cell. The subtraction
    // makes index 2 the first entry, so aria-rowindex 5 is rows[3]. A click outside gives 0 - 2 =
    // -2, which finds nothing.
    const indexOf = (part: string, attribute: string) =>
      Number((event.target as Element).closest(part)?.getAttribute(attribute) ?? 0) - 2
    const row = rows[indexOf('[role="row"]', 'aria-rowindex')]
    // Returning before preventDefault leaves the browser's own menu in place where there is no
    // row, such as on the header.
    if (!row || !columns) return
    event.preventDefault()
    // Column keys that are numbers are positions in diff.columns. Any other key, or no column at
    // all, becomes NaN, and the menu then offers only whole rows.
    const col = Number(columns[indexOf('[role="cell"]', 'aria-colindex')]?.key)
    setMenu({ row, col, x: event.clientX, y: event.clientY })
  }

  function copyWithKeys(event: KeyboardEvent) {
    // When text is selected the browser's normal copy goes ahead, so a user can still copy part of
    // a cell.
    if (!matchesBinding(event.nativeEvent, 'gridCopy') || !getSelection()?.isCollapsed) return
    event.preventDefault()
    copyReviewedRows({ ...diff, rows }, firstSide, masking)
  }

  return (
    <div
      ref={measure}
      className="flex min-h-0 flex-1 flex-col"
      onContextMenu={openMenu}
      onKeyDown={copyWithKeys}
    >
      {columns && (
        <DataTable
          ariaLabel={label}
          columns={columns}
          rows={rows}
          rowKey={(_, index) => index}
          fixedWidths
          empty={empty}
          // A change may consist of nothing but blanks. The cells clip their texts themselves.
          className="[&_td]:overflow-visible [&_td]:whitespace-pre"
        />
      )}
      <ContextMenu at={menu} onClose={() => setMenu(null)} label="Copy">
        {menu && (
          <div className="w-58" onClickCapture={() => setMenu(null)}>
            {SIDES.map(([side, name]) => {
              // The item is left out when this side has no text to give. NaN also fails the check
              // against diff.columns, since no array has such a key.
              const text = reviewedText(menu.row, side, menu.col, masking)
              return (
                text !== undefined &&
                menu.col in diff.columns && (
                  <MenuItem
                    key={side}
                    label={`Copy ${name} value`}
                    onClick={() => copyReviewedValue(text)}
                  />
                )
              )
            })}
            {SIDES.map(
              ([side, name]) =>
                rows.some((row) => row[side]) && (
                  <MenuItem
                    key={side}
                    label={`Copy all ${name} rows`}
                    onClick={() => copyReviewedRows({ ...diff, rows }, side, masking)}
                  />
                ),
            )}
          </div>
        )}
      </ContextMenu>
    </div>
  )
}

interface MenuPlace {
  readonly row: SafeRunDiffRow
  readonly col: number // NaN beside the values
  readonly x: number
  readonly y: number
}

/**
 * The key of a side in a diff row, with the word that the menu uses for it.
 */
const SIDES = [
  ['before', 'old'],
  ['after', 'new'],
] as const

/** Returns the rows to show. When all are unchanged they are shown, rather than an empty table. */
function visibleRows(
  { rows, unchangedCount }: SafeRunDiff,
  showsUnchanged: boolean,
): readonly SafeRunDiffRow[] {
  // With 3 unchanged rows out of 10, 7 are shown while the switch is off; with 3 out of 3, all 3
  // are shown.
  const showsAll = showsUnchanged || unchangedCount === rows.length
  return showsAll ? rows : rows.filter(({ status }) => status !== 'unchanged')
}

/**
 * Masks a column when its values look sensitive before or after the statement, which may move addresses into a
 * column that had none.
 */
function useReviewMasking({ columns, rows }: SafeRunDiff): ReviewMasking {
  const { active, style, rules } = usePresentation()
  return useMemo(() => {
    const masksOf = (side: 'before' | 'after') =>
      detectMaskedColumns(
        columns,
        rows.flatMap((row) => (row[side] ? [row[side]] : [])),
        rules,
      )
    // A column found on either side is masked on both. Where both sides find the same column, the
    // entry from before wins, because later entries replace earlier ones in a Map.
    const masked = active ? new Map([...masksOf('after'), ...masksOf('before')]) : NO_MASKS
    return { masked, style }
  }, [active, style, rules, columns, rows])
}

export interface UnchangedSwitchProps {
  diff: SafeRunDiff
  showsUnchanged: boolean
  onToggle: () => void
}

export function UnchangedSwitch({ diff, showsUnchanged, onToggle }: UnchangedSwitchProps) {
  const { unchangedCount: count, rows } = diff
  if (count === 0) return null
  // No button here: visibleRows shows all rows in this case whatever the switch says, so pressing
  // it would change nothing.
  if (count === rows.length) return <span>No value in these rows changes.</span>
  return (
    <button
      type="button"
      onClick={onToggle}
      className="rounded-xs text-accent-text underline-offset-2 outline-none hover:underline focus-visible:shadow-focus"
    >
      {showsUnchanged
        ? 'Hide unchanged rows'
        : `${grouped(count)} unchanged ${plural(count, 'row')} hidden`}
    </button>
  )
}
