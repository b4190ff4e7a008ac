/*
 * Draws a popover at a cell's rectangle with the column's name and type, the value, and a button
 * for each foreign key that refers to it. What readValue returns decides the body: a document with
 * members goes to the tree, anything else to plain text. The copy button takes the text as it came
 * in, while the footer counts the characters of the formatted one. No state is held here, so the
 * caller must stop rendering the popover once onClose is called.
 */
import { Link2 } from 'lucide-react'
import { useMemo } from 'react'
import type { SchemaForeignKey } from '../../../shared/schema/schema-info'
import { useSession } from '../../store/use-session'
import { CellPopover, type CellRect } from './cell-popover'
import { copyValue } from '../copied-cells'
import { CopyButton } from '../../ui/copy-button'
import { JsonTree } from './json-tree'
import { readValue, type ShownValue } from './shown-value'
import { ValueText } from './value-text'

export interface CellDetail extends ShownValue {
  readonly columnName: string
  readonly anchorRect: CellRect
  readonly referencedBy: readonly SchemaForeignKey[] // keys of other tables that mean this value
}

/**
 * A text of 160 characters without a line break still wraps; one of 161, or a shorter one with a
 * line break, keeps its lines and scrolls.
 */
const LONGEST_WRAPPED = 160

/** Shows one value whole, beside its cell. */
export function CellDetailDialog({ detail, onClose }: { detail: CellDetail; onClose: () => void }) {
  const { columnName, typeName, text, anchorRect, referencedBy } = detail
  // A changed detail object, such as the one made when the exact text arrives, is parsed again;
  // other renders reuse the result.
  const { document, formatted } = useMemo(() => readValue(detail), [detail])

  function openReferencing({ schema, table, column }: SchemaForeignKey) {
    // Closing comes first, since it also gives the focus back to the grid, and that should not
    // happen after the other row has been opened.
    onClose()
    void useSession.getState().openForeignRow(schema, table, column, text)
  }

  return (
    <CellPopover
      at={anchorRect}
      onClose={onClose}
      aria-label={`Value of ${columnName}`}
      className="w-120"
    >
      <header className="flex h-9 shrink-0 items-center gap-2 border-b border-line pr-2 pl-3">
        <h2 className="min-w-0 truncate font-semibold">{columnName}</h2>
        <span className="shrink-0 font-mono text-11 text-fg-2">{typeName}</span>
        <span className="flex-1" />
        <CopyButton
          text={text ?? ''}
          copy={copyValue}
          label="Copy value"
          title="Copy"
          copied="Copied!"
        />
      </header>
      <div className="max-h-105 min-h-0 overflow-auto px-3 py-2.5">
        {document === undefined ? (
          <ValueText text={text} longestWrapped={LONGEST_WRAPPED} unwrappedClassName="w-max" />
        ) : (
          <JsonTree value={document} />
        )}
      </div>
      {referencedBy.length > 0 && (
        <section className="border-t border-line px-3 py-2">
          <h4 className="pb-0.5 text-12 font-semibold">Referenced by</h4>
          {referencedBy.map((key) => (
            <button
              key={`${key.schema}.${key.table}.${key.constraint}.${key.column}`}
              type="button"
              onClick={() => openReferencing(key)}
              className="flex h-5.5 w-full items-center gap-1.5 rounded-xs px-1 text-left font-mono text-12 outline-none hover:bg-hover focus-visible:shadow-focus"
            >
              <Link2 className="text-fg-3" />
              <span className="min-w-0 truncate">
                {key.schema}.{key.table}
                <span className="text-fg-2">.{key.column}</span>
              </span>
            </button>
          ))}
        </section>
      )}
      <footer className="flex h-7 shrink-0 items-center justify-between border-t border-line px-3 text-11 text-fg-2 tabular-nums">
        <span>{typeof formatted === 'string' && `${formatted.length.toLocaleString()} chars`}</span>
        <span>Esc to close</span>
      </footer>
    </CellPopover>
  )
}
