import { useMemo } from 'react'
import { detectMaskedColumns, NO_MASKS } from '../presentation/detect-masked-columns'
import { usePresentation } from '../presentation/presentation-config'
import { DataTable } from '../ui/data-table'
import type { SafeRunDiff, SafeRunDiffRow } from './build-safe-run-diff'
import { buildColumns, type ReviewMasking } from './review-columns'
import { grouped } from './review-words'

const BESIDE_PX = 400 // the rail, the sidebar, the row numbers and the marks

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
  const columns = useMemo(
    () => buildColumns({ diff, keyColumns, masking, roomPx: window.innerWidth - BESIDE_PX }),
    [diff, keyColumns, masking],
  )
  const rows = useMemo(() => visibleRows(diff, showsUnchanged), [diff, showsUnchanged])
  return (
    <DataTable
      ariaLabel={label}
      columns={columns}
      rows={rows}
      rowKey={(_, index) => index}
      fixedWidths
      empty={empty}
    />
  )
}

/** A statement that changed nothing shows its rows all the same, rather than an empty table. */
export function visibleRows(
  { rows, unchangedCount }: SafeRunDiff,
  showsUnchanged: boolean,
): readonly SafeRunDiffRow[] {
  const showsAll = showsUnchanged || unchangedCount === rows.length
  return showsAll ? rows : rows.filter(({ status }) => status !== 'unchanged')
}

/** Masked by what either side holds: a statement may move addresses into a column that had none. */
function useReviewMasking({ columns, rows }: SafeRunDiff): ReviewMasking {
  const { active, style, rules } = usePresentation()
  return useMemo(() => {
    const masksOf = (side: 'before' | 'after') =>
      detectMaskedColumns(
        columns,
        rows.flatMap((row) => (row[side] ? [row[side]] : [])),
        rules,
      )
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
  if (count === rows.length) return <span>No value in these rows changes.</span>
  return (
    <button
      type="button"
      onClick={onToggle}
      className="rounded-xs text-accent-text underline-offset-2 outline-none hover:underline focus-visible:shadow-focus"
    >
      {showsUnchanged
        ? 'Hide unchanged rows'
        : `${grouped(count)} unchanged ${count === 1 ? 'row' : 'rows'} hidden`}
    </button>
  )
}
