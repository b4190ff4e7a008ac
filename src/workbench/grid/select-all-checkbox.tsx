import { memo } from 'react'
import { useSession } from '../store/use-session'
import { cn } from '../ui/cn'
import { isThere, type DisplayRow } from './display-rows'

/** The checkbox in the corner of the grid, which ticks all rows of the page or none. */
export const SelectAllCheckbox = memo(function SelectAllCheckbox({
  rows,
  selected,
}: {
  rows: readonly DisplayRow[]
  selected: ReadonlySet<number>
}) {
  const loaded = rows.filter((row) => row.status !== 'inserted' && isThere(row))
  const checked = loaded.filter(({ originalIndex }) => selected.has(originalIndex)).length
  const areAllChecked = loaded.length > 0 && checked === loaded.length

  function toggle() {
    const all = areAllChecked ? [] : loaded.map(({ originalIndex }) => originalIndex)
    useSession.getState().setSelectedRows(new Set(all))
  }

  return (
    <div
      role="columnheader"
      aria-colindex={1}
      className={cn(
        'sticky left-0 z-2 w-11 shrink-0 border-r border-line-soft bg-surface',
        checked > 0 && 'bg-(--gutter-checked)',
      )}
    >
      <button
        type="button"
        tabIndex={-1}
        data-check="all"
        aria-label={areAllChecked ? 'Deselect all rows' : 'Select all rows'}
        title={areAllChecked ? 'Deselect all visible' : 'Select all visible'}
        onClick={toggle}
        className="size-full text-11 text-fg-3 tabular-nums hover:text-fg"
      >
        {checked > 0 ? checked.toLocaleString() : '#'}
      </button>
    </div>
  )
})
