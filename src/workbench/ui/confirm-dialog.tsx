/*
 * Asks the user to confirm a step, in a dialog whose open state belongs to the owner. Both buttons
 * only ask for closing through `onOpenChange(false)`, so the owner must then set `open` to false.
 */
import type { ReactNode } from 'react'
import { Button, type ButtonLook } from './button'
import { cn } from './cn'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from './dialog'

export interface ConfirmDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void // false after Cancel and, following `onConfirm`, after Confirm
  title: ReactNode
  description?: ReactNode
  details?: ReactNode
  wide?: boolean
  confirmLabel?: ReactNode
  cancelLabel?: ReactNode
  variant?: ButtonLook['variant']
  /**
   * Its result is not awaited: when it starts something asynchronous, the dialog is asked to close
   * before that has ended.
   */
  onConfirm: () => void
}

/** Asks before a step that cannot be taken back. The focus starts on Cancel. */
export function ConfirmDialog({
  open,
  onOpenChange,
  title,
  description,
  details,
  wide = false,
  confirmLabel = 'Confirm',
  cancelLabel = 'Cancel',
  variant = 'destructive',
  onConfirm,
}: ConfirmDialogProps) {
  // Only undefined leaves the description out; null or an empty string still draws its element.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        className={cn(wide ? 'max-w-160' : 'max-w-110')}
        {...(description === undefined && { 'aria-describedby': undefined })}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description !== undefined && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        {details}
        <DialogFooter>
          <Button type="button" data-autofocus onClick={() => onOpenChange(false)}>
            {cancelLabel}
          </Button>
          <Button
            type="button"
            variant={variant}
            onClick={() => {
              // Comes before the closing, so the owner's state for the open dialog is still there.
              // If it throws, the dialog is not asked to close.
              onConfirm()
              onOpenChange(false)
            }}
          >
            {confirmLabel}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
