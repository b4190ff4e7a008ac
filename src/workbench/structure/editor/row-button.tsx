import { Undo2, X } from 'lucide-react'
import { Button } from '../../ui/button'

/** The one action of a row: taking something away, or bringing back what is about to be dropped. */
export function RowButton({
  label,
  undo = false,
  onClick,
}: {
  label: string
  undo?: boolean
  onClick: () => void
}) {
  return (
    <Button
      type="button"
      variant="ghost"
      size="icon-xs"
      aria-label={label}
      title={label}
      className="mx-auto my-px flex"
      onClick={onClick}
    >
      {undo ? <Undo2 /> : <X />}
    </Button>
  )
}
