/*
 * Shows a form that takes one text or NULL and hands it to the caller. The text and the NULL
 * choice are local state, read only on submit, when the value goes to onApply and the dialog then
 * asks to be closed. No cell is changed here: the count and the column label only serve the
 * wording.
 */
import { useState, type FormEvent } from 'react'
import { plural } from '../../../shared/plural'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Input } from '../../ui/input'
import { ChoiceLabel } from '../../ui/label'

export interface SetValueDialogProps {
  readonly cellCount: number
  readonly columnLabel: string
  readonly onApply: (value: string | null) => void
  readonly onClose: () => void
}

/** Sets one value in all selected cells. */
export function SetValueDialog({ cellCount, columnLabel, onApply, onClose }: SetValueDialogProps) {
  const [text, setText] = useState('')
  const [isNull, setNull] = useState(false)
  const count = cellCount.toLocaleString('en-US')

  // Without preventDefault the browser would submit the form itself and load a page. An empty
  // field with the box clear applies the empty text, which is not the same as NULL.
  function apply(event: FormEvent) {
    event.preventDefault()
    onApply(isNull ? null : text)
    onClose()
  }

  // The dialog is fixed as open, so it goes away only when the caller answers onClose by no longer
  // rendering it.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="max-w-100">
        <DialogHeader>
          <DialogTitle>Set value</DialogTitle>
          <DialogDescription>
            Stage one value for {count} {plural(cellCount, 'cell')} in {columnLabel}. Nothing is
            written until you commit.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={apply} className="grid gap-3">
          <Input
            aria-label="New value"
            placeholder={isNull ? 'NULL' : 'New value'}
            disabled={isNull}
            value={text}
            onChange={({ target }) => setText(target.value)}
            className="font-mono"
          />
          <ChoiceLabel>
            <Checkbox
              checked={isNull}
              onCheckedChange={(checked) => {
                // Any state other than true counts as not ticked.
                setNull(checked === true)
                // Ticking and clearing both empty the field: after typing abc, ticking the box and
                // clearing it, the field is blank.
                setText('')
              }}
            />
            Set to NULL
          </ChoiceLabel>
          <DialogFooter className="pt-1">
            <Button type="button" onClick={onClose}>
              Cancel
            </Button>
            <Button type="submit" variant="primary">
              Stage {count} {plural(cellCount, 'edit')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
