/*
 * Shows the rows found in one table as a section that can be folded, with the matching cells
 * marked. SearchHitSection draws the header and either the error or the rows; FoundRows draws the
 * table and hands a chosen row up together with the names of its marked columns. Values can be
 * masked for display, but matching and opening work on the rows as they came, so a mask never
 * changes which row is opened.
 */
import { ChevronRight } from 'lucide-react'
import { memo, useMemo, type KeyboardEvent } from 'react'
import { maskValue } from '../../../shared/masking/mask-value'
import { plural } from '../../../shared/plural'
import { useShownError } from '../../store/presentation/use-shown-error'
import { detectMaskedColumns } from '../../store/presentation/detect-masked-columns'
import { usePresentation } from '../../store/presentation/presentation-config'
import { Badge } from '../../ui/badge'
import { cn } from '../../ui/cn'
import { CodeBlock } from '../../ui/code-block'
import { NullText } from '../../ui/null-text'
import { foundCellText } from './found-cells'
import type { SearchTerm } from './search-sql'
import type { SearchHit } from './use-db-search'
import { SHOWN_ROWS, useFoundCells } from './use-found-cells'

/**
 * Limits only the text that is drawn in a cell; the row passed on for opening keeps its full
 * values.
 */
const SHOWN_CHARS = 300

interface HitSectionProps {
  hit: SearchHit
  term: SearchTerm
  isFolded: boolean
  onToggle: (key: string) => void
  /** `found` names the columns of the row that hold what was searched. */
  onOpenRow: (hit: SearchHit, row: readonly unknown[], found: readonly string[]) => void
}

/** The rows that were found in one table. */
export const SearchHitSection = memo(function SearchHitSection(props: HitSectionProps) {
  const { hit, term, isFolded, onToggle, onOpenRow } = props
  const { key, error, rows, limited } = hit
  const shown = useShownError()
  // The plus tells that the limit cut the list short: 50 rows read as '50+ rows' when there may be
  // more.
  const count = `${rows.length}${limited ? '+' : ''} ${plural(rows.length, 'row')}`
  return (
    <section aria-label={key} className="border-b border-line-soft last:border-b-0">
      <button
        type="button"
        aria-expanded={!isFolded}
        onClick={() => onToggle(key)}
        className="sticky top-0 z-10 flex h-7 w-full items-center gap-1.5 bg-raised px-5 text-left outline-none hover:bg-[color-mix(in_srgb,var(--foreground)_5%,var(--raised))] focus-visible:shadow-[inset_0_0_0_1px_var(--accent)]"
      >
        <ChevronRight className={cn('size-3 text-fg-2', !isFolded && 'rotate-90')} />
        <span className="min-w-0 truncate font-mono font-medium">{key}</span>
        {error === undefined ? (
          <Badge className="tabular-nums">{count}</Badge>
        ) : (
          <Badge tone="danger">Failed</Badge>
        )}
      </button>
      {error !== undefined && <CodeBlock className="mx-5 mb-2">{shown(error)}</CodeBlock>}
      {error === undefined && !isFolded && (
        <FoundRows hit={hit} term={term} onOpenRow={onOpenRow} />
      )}
    </section>
  )
})

function FoundRows({ hit, term, onOpenRow }: Pick<HitSectionProps, 'hit' | 'term' | 'onOpenRow'>) {
  const { key, columns, rows, matched } = hit
  const { active, style, rules } = usePresentation()
  // Looks through the columns and rows, so it is repeated only when they or the settings change.
  // Undefined while presentation is off, and then each cell shows its own text.
  const masks = useMemo(
    () => (active ? detectMaskedColumns(columns, rows, rules) : undefined),
    [active, columns, rows, rules],
  )
  const matches = useFoundCells(rows, term)
  // Both must hold: the column is one that the hit names, and the cell itself matches the term. A
  // column outside of matched stays unmarked even if it happens to contain the same text.
  const isMatch = (row: number, column: number) =>
    matched.includes(columns[column]!.name) && matches(row, column)
  // The index counts the rows on screen but also fits the full list, because the visible part is
  // cut from its start.
  const openRow = (row: number) => {
    const found = columns.filter((_, column) => isMatch(row, column)).map(({ name }) => name)
    onOpenRow(hit, rows[row]!, found)
  }
  // A table row does not react to the keyboard by itself, so Enter is handled here to do the same
  // as a click. Other keys keep their usual effect.
  const openOnEnter = (event: KeyboardEvent, row: number) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    openRow(row)
  }
  return (
    <div className="overflow-x-auto pb-2">
      <table className="border-separate border-spacing-0 text-12">
        <thead>
          <tr>
            {columns.map(({ name }, index) => (
              <th
                key={index}
                className="h-6 border-b border-line px-2 text-left font-semibold whitespace-nowrap first:pl-5"
              >
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.slice(0, SHOWN_ROWS).map((row, index) => (
            <tr
              key={`${key}:${index}`}
              tabIndex={0}
              title="Open in table"
              onClick={() => openRow(index)}
              onKeyDown={(event) => openOnEnter(event, index)}
              className="cursor-pointer outline-none hover:bg-hover focus-visible:bg-selection"
            >
              {columns.map((_, column) => {
                // Null stands for SQL NULL and is drawn as such, which keeps it apart from an
                // empty text.
                const text = foundCellText(row[column])
                const mask = masks?.get(column)
                // The mask replaces the text only after matching, so a masked cell can still be
                // marked as found. Shortening comes last and applies to the masked text.
                const shown = mask ? maskValue(text, mask.kind, style) : text
                return (
                  <td
                    key={column}
                    className={cn(
                      'h-6 max-w-70 truncate px-2 font-mono first:pl-5',
                      isMatch(index, column) && 'bg-(--cell-match-current)',
                    )}
                  >
                    {shown === null ? <NullText /> : shown.slice(0, SHOWN_CHARS)}
                  </td>
                )
              })}
            </tr>
          ))}
        </tbody>
      </table>
      {rows.length > SHOWN_ROWS && (
        <p className="px-5 pt-1 text-12 text-fg-2">Showing the first {SHOWN_ROWS} rows.</p>
      )}
    </div>
  )
}
