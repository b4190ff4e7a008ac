/*
 * Shows the row that a foreign key cell refers to, in a popover at that cell. The target supplies
 * the key, the values to look up and the position; a hook turns these into a result, which the
 * body draws as loading, missing, failed or found. Values pass through masking before they are
 * displayed, both in the condition under the title and in the list of fields. Entering the popover
 * with the pointer keeps it, and leaving it starts the closing.
 */
import { resolveMaskedColumns } from '../../../shared/masking/masked-columns'
import { maskValue } from '../../../shared/masking/mask-value'
import { cellTitle } from '../cell-display'
import { CellPopover } from '../inspection/cell-popover'
import { useShownError } from '../../store/presentation/use-shown-error'
import { usePresentation } from '../../store/presentation/presentation-config'
import { useColumnMasking } from '../../store/presentation/use-column-masking'
import { cellToText } from '../../store/tables/cell-to-text'
import { Button } from '../../ui/button'
import { NullText } from '../../ui/null-text'
import { Spinner } from '../../ui/spinner'
import { openReferenced } from './follow-key'
import { usePeekRow, type PeekResult } from './peek-row'
import { closePeekSoon, keepPeek, type PeekTarget } from './shown-peek'

/**
 * Limits the height of the list; the remaining columns are only counted below it.
 */
const MAX_FIELDS = 14
const MAX_VALUE_CHARS = 120

/** The referenced row, below the cell that refers to it. */
export function FkPeek({ target, onClose }: { target: PeekTarget; onClose: () => void }) {
  const { key, lookup, anchorRect } = target
  const { refSchema, refTable } = key
  const result = usePeekRow(refSchema, refTable, lookup)
  // Called without a tab id, since the columns named in the condition belong to the referenced
  // table and not to the grid in the tab.
  const shown = useColumnMasking(undefined)
  // One part for each matched column, so a key over two columns reads like "region = 7 · id = 42"
  // in the header.
  const condition = lookup.match.map(({ column, value }) => `${column} = ${shown(column, value)}`)

  function open() {
    openReferenced(key, lookup)
    onClose()
  }

  return (
    <CellPopover
      at={anchorRect}
      onClose={onClose}
      aria-label="Referenced row"
      onPointerEnter={keepPeek}
      onPointerLeave={closePeekSoon}
      className="w-85"
    >
      <header className="flex shrink-0 items-center gap-2 border-b border-line py-1.5 pr-2 pl-3">
        <div className="min-w-0 flex-1">
          <h2 className="truncate font-semibold">
            {refSchema}.{refTable}
          </h2>
          <p className="truncate font-mono text-11 text-fg-2">{condition.join(' · ')}</p>
        </div>
        <Button type="button" size="xs" onClick={open}>
          Open
        </Button>
      </header>
      <div className="max-h-80 overflow-y-auto px-3 py-2 text-12">
        <PeekBody result={result} />
      </div>
    </CellPopover>
  )
}

/**
 * An undefined result means that the lookup has not answered yet. The early returns leave only a
 * found row for the code after them. Both hooks stand before those returns, since they must run on
 * every render.
 */
function PeekBody({ result }: { result: PeekResult | undefined }) {
  const shown = useShownError()
  const { active, style, rules } = usePresentation()
  if (!result) {
    return (
      <p role="status" className="flex items-center gap-2 text-fg-2">
        <Spinner /> Loading…
      </p>
    )
  }
  if (result.status === 'missing') {
    return (
      <p className="text-fg-2">
        No matching row (the reference may be dangling or hidden by row-level security).
      </p>
    )
  }
  if (result.status === 'error') {
    return (
      <p role="alert" className="wrap-anywhere text-danger-text select-text">
        {shown(result.message)}
      </p>
    )
  }
  const { columns, row } = result
  // Converts all columns and not just those displayed, because the masking below looks up texts by
  // column index. Columns and row must therefore have the same order.
  const texts = columns.map((_, index) => cellToText(row[index]))
  // An audience must not see here what the grid of that table hides.
  const masks = active ? resolveMaskedColumns(columns, (index) => [texts[index]], rules) : undefined
  // With 20 columns, 14 are listed and the line below says 6 more. With 10 this is -4, and the
  // line is left out.
  const more = columns.length - MAX_FIELDS
  return (
    <>
      <dl className="grid grid-cols-[minmax(0,2fr)_minmax(0,3fr)] gap-x-3 gap-y-1">
        {columns.slice(0, MAX_FIELDS).map(({ name }, index) => {
          const mask = masks?.get(index)
          // The tooltip and the visible text both come from this masked text, so hovering does not
          // reveal the original. Outside presentation there are no masks and the text stays as it
          // is.
          const text = mask ? maskValue(texts[index], mask.kind, style) : texts[index]
          return (
            <div key={index} className="contents">
              <dt title={name} className="truncate text-fg-2">
                {name}
              </dt>
              <dd title={cellTitle(text)} className="font-mono wrap-anywhere select-text">
                {text === null || text === undefined ? <NullText /> : shortened(text)}
              </dd>
            </div>
          )
        })}
      </dl>
      {more > 0 && <p className="pt-1.5 text-fg-2">+ {more} more columns — Open to see all</p>}
    </>
  )
}

function shortened(text: string): string {
  // A text of exactly 120 characters stays whole; one of 121 is cut to its first 120 and gets an
  // ellipsis. Masking has already happened, so the length measured is that of the masked text.
  return text.length > MAX_VALUE_CHARS ? `${text.slice(0, MAX_VALUE_CHARS)}…` : text
}
