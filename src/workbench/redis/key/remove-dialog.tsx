/*
 * Asks before an element is taken out of a key, and says what the removal will do. The parent
 * opens the dialog by passing a removal and closes it by passing null; confirming hands the stored
 * `op` back to the parent.
 */
import { useState } from 'react'
import { ActionDialog } from '../dialogs/action-dialog'
import type { KeyViewModel } from './key-model'
import type { ValueOp } from './use-careful-write'

export interface Removal {
  readonly op: ValueOp
  readonly index: number // of its row
  readonly label: string
}

export interface RemoveDialogProps {
  removal: Removal | null
  model: KeyViewModel | null
  onConfirm: (op: ValueOp) => Promise<void>
  onClose: () => void
}

/** Takes an element out of its key. */
export function RemoveDialog({ removal, model, onConfirm, onClose }: RemoveDialogProps) {
  const [asked, setAsked] = useState(removal)
  // Setting state while rendering makes React render again at once; the comparison with `asked`
  // ends that after one round.
  if (removal && removal !== asked) setAsked(removal) // stays in view while the dialog fades
  if (!asked) return null
  return (
    <ActionDialog
      open={removal !== null}
      onOpenChange={onClose}
      title={`Remove ${asked.label}?`}
      description={consequence(asked, model)}
      confirmLabel="Remove"
      onConfirm={() => onConfirm(asked.op)}
    />
  )
}

function consequence({ op, index }: Removal, model: KeyViewModel | null): string {
  if (model?.kind !== 'table') return 'This cannot be undone.'
  if (model.total <= 1) return 'This is the last element — removing it deletes the key.'
  if (op.kind === 'listRem') {
    // The server finds an element of a list only by its value.
    const first = model.rows.findIndex(([, value]) => value === op.value)
    // With rows a, b, a and a removal at index 2, `first` is 0, so the warning names index 0.
    if (first >= 0 && first < index) {
      return `An equal element comes before it, at index ${first}, and is removed in its place. This cannot be undone.`
    }
  }
  return 'This cannot be undone.'
}
