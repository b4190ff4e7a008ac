import { counted } from '../../../shared/plural'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'

export interface PasteOverflowDialogProps {
  readonly extraRows: number
  readonly fittingCells: number
  readonly note: string | undefined
  readonly onPaste: (how: { withNewRows: boolean }) => void
  readonly onClose: () => void
}

/** Asks before a paste adds new rows for the fields that reach past the last row. */
export function PasteOverflowDialog({
  extraRows,
  fittingCells,
  note,
  onPaste,
  onClose,
}: PasteOverflowDialogProps) {
  const rows = counted(extraRows, 'row')
  const paste = (withNewRows: boolean) => () => {
    onPaste({ withNewRows })
    onClose()
  }
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle>Add {counted(extraRows, 'new row')}?</DialogTitle>
          <DialogDescription>
            The pasted block has {rows} below the last loaded row. They can be staged as new rows
            (inserted when you commit); the other {counted(fittingCells, 'pasted cell')} overwrite
            existing rows.{note && ` ${note}`}
          </DialogDescription>
        </DialogHeader>
        <DialogFooter>
          <Button type="button" onClick={onClose}>
            Cancel
          </Button>
          <Button type="button" data-runs="" onClick={paste(false)}>
            Existing rows only
          </Button>
          <Button type="button" variant="primary" data-autofocus onClick={paste(true)}>
            Add {rows}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
