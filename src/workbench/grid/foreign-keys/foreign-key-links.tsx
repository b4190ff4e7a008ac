import { ArrowUpRight } from 'lucide-react'
import { useEffect, useRef, useState, type PointerEvent } from 'react'
import { CellPlace } from '../cell-place'
import { isTypedCell } from '../display-rows'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { useGridCommand } from '../use-grid-command'
import { cellAt } from '../use-grid-pointer'
import { rectOf } from '../inspection/cell-popover'
import { cn } from '../../ui/cn'
import { FkPeek } from './fk-peek'
import { openReferenced, referencedBy } from './follow-key'
import type { ForeignKeyGroup } from './foreign-key-group'
import type { FkLookup } from './key-lookup'
import { closePeek, closePeekSoon, openPeek, openPeekSoon, usePeekTarget } from './shown-peek'
import { useOutgoingKeys } from './use-outgoing-keys'

interface Reference {
  readonly key: ForeignKeyGroup
  readonly lookup: FkLookup
}

/** Leads from the cells of a key to the rows that they refer to, and shows those rows. */
export function ForeignKeyLinks({ grid }: { grid: GridModel }) {
  const { tab, result, rows, columns, masking, refocus } = grid
  const keys = useOutgoingKeys(tab)
  const target = usePeekTarget(({ target }) => (target?.tabId === tab.id ? target : null))
  useEffect(() => closePeek, [tab.id, result])
  const place = useRef<HTMLSpanElement>(null)
  const hovered = useHoveredCell(place)

  /** Returns the row that the cell refers to; undefined when there is none, or the cell is masked. */
  function referenceAt({ row: at, col }: GridCell): Reference | undefined {
    const row = rows[at]
    const key = keys.get(result.columns[col]?.name ?? '')
    if (!row || !key) return undefined
    if (!isTypedCell(row, col) && masking.isHidden(row.originalIndex, col)) return undefined
    const lookup = referencedBy(row, result.columns, key)
    return lookup && { key, lookup }
  }

  function peekAt(cell: GridCell, reference: Reference, pinned: boolean) {
    return { tabId: tab.id, anchorRect: rectOf(grid, cell), ...reference, pinned }
  }

  useGridCommand(grid, 'peekForeignRow', (cell) => {
    const reference = referenceAt(cell)
    if (reference) openPeek(peekAt(cell, reference, true))
    return reference !== undefined
  })

  const column = columns.find(({ originalIndex }) => originalIndex === hovered?.col)
  const isNew = hovered !== null && rows[hovered.row]?.status === 'inserted'
  const reference = hovered && column && !isNew ? referenceAt(hovered) : undefined
  return (
    <>
      <span ref={place} hidden />
      {reference && (
        <CellPlace row={hovered!.row} column={column!}>
          <LinkButton
            reference={reference}
            onPointerEnter={() => openPeekSoon(peekAt(hovered!, reference, false))}
            className={column!.isNumeric ? 'left-1' : 'right-1'}
          />
        </CellPlace>
      )}
      {target && (
        <FkPeek
          target={target}
          onClose={() => {
            closePeek()
            refocus()
          }}
        />
      )}
    </>
  )
}

function LinkButton({
  reference: { key, lookup },
  onPointerEnter,
  className,
}: {
  reference: Reference
  onPointerEnter: (event: PointerEvent) => void
  className: string
}) {
  return (
    <button
      type="button"
      tabIndex={-1}
      onClick={() => {
        closePeek()
        openReferenced(key, lookup)
      }}
      onPointerEnter={onPointerEnter}
      onPointerLeave={closePeekSoon}
      className={cn(
        'pointer-events-auto absolute top-0.5 flex size-5 items-center justify-center rounded-xs',
        'bg-raised text-fg-2 shadow-thumb outline-none hover:text-accent-text',
        className,
      )}
    >
      <ArrowUpRight className="size-3" />
      {/* No label, which would be shown as a tooltip over the row that opens. */}
      <span className="sr-only">
        Open {key.refSchema}.{key.refTable}
      </span>
    </button>
  )
}

/** Returns the cell under the pointer. One listener serves all rows, which come and go while the user scrolls. */
function useHoveredCell(place: React.RefObject<HTMLElement | null>): GridCell | null {
  const [cell, setCell] = useState<GridCell | null>(null)
  useEffect(() => {
    const rows = place.current?.parentElement
    if (!rows) return
    const enter = ({ target }: Event) => {
      // Over the link's own button, the cell below stays the hovered one.
      if (!target || (target as Element).closest('button')) return
      const next = cellAt(target) ?? null
      setCell((before) => (before?.row === next?.row && before?.col === next?.col ? before : next))
    }
    const leave = () => setCell(null)
    rows.addEventListener('pointerover', enter)
    rows.addEventListener('pointerleave', leave)
    return () => {
      rows.removeEventListener('pointerover', enter)
      rows.removeEventListener('pointerleave', leave)
    }
  }, [place])
  return cell
}
