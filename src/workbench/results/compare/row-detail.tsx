/*
 * Writes out one row of a comparison, with A and B side by side for each column. Values take the
 * same way as in the grid, to text or null and then through the masking, but they are not
 * shortened. A duplicate key has no single pair of rows to set side by side, so a sentence with
 * the counts takes the place of the table. The row comes from the caller, which also decides what
 * closing does.
 */
import { X } from 'lucide-react'
import { plural } from '../../../shared/plural'
import {
  leftCell,
  rightCell,
  type CompareDiff,
  type CompareRow,
} from '../../store/compare/compare-records'
import { useColumnMasking } from '../../store/presentation/use-column-masking'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { Strip } from '../../ui/strip'
import type { Sources } from './diff-columns'
import { shownValue, textOrNull } from './diff-grid'
import { KINDS } from './kinds'

interface RowDetailProps {
  readonly diff: CompareDiff
  readonly sources: Sources
  readonly row: CompareRow
  readonly onClose: () => void
}

/** The chosen row, column by column. */
export function RowDetail({ diff, sources, row, onClose }: RowDetailProps) {
  const { glyph, label, tone } = KINDS[row.kind]
  const masked = useColumnMasking(undefined)
  // Builds the heading, such as "id = 7, day = Mon", in the order of the key columns.
  const key = diff.keyIndexes.map((place) => {
    // Takes the key from B when A yields none, as for an added row. Only null and undefined fall
    // through, so a key of 0 or of empty text in A is kept.
    const value = leftCell(diff, sources.a, row, place) ?? rightCell(diff, sources.b, row, place)
    const name = diff.columns[place] ?? ''
    // A key that is NULL on both sides leaves nothing after the equals sign, unless the masking
    // puts something there.
    return `${name} = ${masked(name, textOrNull(value)) ?? ''}`
  })
  return (
    <section
      aria-label="Row detail"
      className="flex h-52.5 shrink-0 flex-col border-t border-line bg-background low:h-32"
    >
      <Strip className="gap-3">
        <span className={cn('font-semibold', tone)}>
          {glyph} {label}
        </span>
        <span className="min-w-0 flex-1 truncate font-mono text-12">{key.join(', ')}</span>
        <IconButton variant="plain" label="Close detail" onClick={onClose}>
          <X />
        </IconButton>
      </Strip>
      <div className="min-h-0 flex-1 overflow-auto select-text">
        {row.kind === 'duplicate' ? (
          <DuplicateText row={row} />
        ) : (
          <table className="w-full table-fixed border-separate border-spacing-0 text-12/4.5">
            <thead>
              <tr className="text-left text-fg-2">
                <th className="w-[26%] px-3.5 py-1 font-medium">Column</th>
                <th className="px-2 py-1 font-medium">A</th>
                <th className="px-2 py-1 font-medium">B</th>
              </tr>
            </thead>
            <tbody className="font-mono">
              {diff.columns.map((name, place) => (
                <tr
                  key={place}
                  className={cn(row.changed.includes(place) && 'bg-(--cell-edit) font-semibold')}
                >
                  <td className="truncate px-3.5 py-0.5">{name}</td>
                  <DetailValue
                    isThere={row.li >= 0}
                    text={masked(name, textOrNull(leftCell(diff, sources.a, row, place)))}
                  />
                  <DetailValue
                    isThere={row.ri >= 0}
                    text={masked(name, textOrNull(rightCell(diff, sources.b, row, place)))}
                  />
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </div>
    </section>
  )
}

/**
 * The order of the tests matters. A side without the row shows a dash before its text is looked
 * at, so that it is not taken for a NULL. Empty text is then named, because a blank cell would
 * tell the reader nothing, and what remains is NULL or the full text.
 */
function DetailValue({ isThere, text }: { isThere: boolean; text: string | null }) {
  return (
    <td className="px-2 py-0.5 align-top wrap-anywhere whitespace-pre-wrap">
      {!isThere ? '—' : text === '' ? '(empty)' : shownValue(text)}
    </td>
  )
}

/**
 * Lists that are absent count as 0. With two rows in A and one in B, the sentence gives 2 and 1,
 * the same numbers that the grid shows for this row.
 */
function DuplicateText({ row: { lis = [], ris = [] } }: { row: CompareRow }) {
  return (
    <p className="max-w-160 px-3.5 py-2.5">
      This key appears {lis.length.toLocaleString()} {plural(lis.length, 'time')} in A and{' '}
      {ris.length.toLocaleString()} in B, so the rows cannot be matched one to one. Ketrel does not
      merge them. Pick a key that is unique, or add a column to the key.
    </p>
  )
}
