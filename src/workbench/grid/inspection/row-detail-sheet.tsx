/*
 * Lists the fields of one row in a modal sheet at the right edge, under the row's number and its
 * tab's title. The row arrives as a finished snapshot, so the sheet reads nothing from the grid
 * and does not follow its changes. Each field passes through readValue and is drawn as text; even
 * a document appears as formatted lines here, not as a tree.
 */
import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import { useMemo } from 'react'
import {
  Dialog,
  DialogClose,
  DialogDescription,
  DialogOverlay,
  DialogPortal,
  DialogTitle,
} from '../../ui/dialog'
import { IconButton } from '../../ui/icon-button'
import { copyValue } from '../copied-cells'
import { CopyButton } from '../../ui/copy-button'
import { readValue, type ShownValue } from './shown-value'
import { ValueText } from './value-text'

export interface RowDetail {
  readonly tabTitle: string
  readonly rowNumber: number
  /**
   * In the order of the result's columns. Two may have the same name, as after a join, so the list
   * is keyed by position.
   */
  readonly fields: readonly (ShownValue & { readonly columnName: string })[]
}

/** Shows a whole row over the canvas, where there is no details panel beside the grid. */
export function RowDetailSheet({ detail, onClose }: { detail: RowDetail; onClose: () => void }) {
  // Open for as long as it is mounted. Esc, a click outside and the close button only report the
  // wish to close, and the caller then removes the sheet.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogPortal>
        <DialogOverlay className="top-19" />
        <Primitive.Content
          data-modal=""
          className="fixed top-19 right-0 bottom-0 z-50 flex w-105 max-w-[92vw] animate-sheet flex-col bg-raised text-13 shadow-dialog outline-none"
        >
          <header className="relative shrink-0 border-b border-line py-3 pr-12 pl-4">
            <DialogTitle>Row {detail.rowNumber.toLocaleString()}</DialogTitle>
            <DialogDescription className="truncate">{detail.tabTitle}</DialogDescription>
            <DialogClose asChild>
              <IconButton label="Close" variant="plain" className="absolute top-3 right-3">
                <X />
              </IconButton>
            </DialogClose>
          </header>
          <div className="min-h-0 flex-1 overflow-y-auto px-4 py-2">
            {detail.fields.map((field, index) => (
              <FieldRow key={index} field={field} />
            ))}
          </div>
        </Primitive.Content>
      </DialogPortal>
    </Dialog>
  )
}

/**
 * A text of 121 characters, or a shorter one with a line break, goes into a bordered box that
 * scrolls within a limited height, so one long value does not push the other fields far down.
 */
const LONGEST_WRAPPED = 120

function FieldRow({ field }: { field: RowDetail['fields'][number] }) {
  const { columnName, typeName, text } = field
  // Only the display uses the formatted text. The copy button takes the raw one, without added
  // indentation, and an empty text for NULL.
  const { formatted } = useMemo(() => readValue(field), [field])
  return (
    <section className="group relative py-1.5 pr-7">
      <h3 className="flex items-baseline gap-1.5">
        <span className="min-w-0 truncate font-semibold">{columnName}</span>
        <span className="shrink-0 font-mono text-11 text-fg-2">{typeName}</span>
      </h3>
      <CopyButton
        text={text ?? ''}
        copy={copyValue}
        label={`Copy ${columnName}`}
        title="Copy value"
        copied="Copied!"
        className="absolute top-1 right-0 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
      />
      <ValueText
        text={formatted}
        longestWrapped={LONGEST_WRAPPED}
        unwrappedClassName="mt-1 max-h-48 overflow-auto rounded-sm border border-line px-2 py-1"
      />
    </section>
  )
}
