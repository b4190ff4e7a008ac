// Asks before a change that cannot be taken back, and stays open until the server has made it. On production the
// user also types what is about to go.

import { useState, type FormEvent, type ReactNode } from 'react'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { FieldError } from '../../ui/field-error'
import { SentFields } from '../../ui/sent-fields'
import { Spinner } from '../../ui/spinner'
import { TypedConfirmation } from '../../ui/typed-confirmation'
import { useSending, type Sending } from '../use-sending'

export interface ActionDialogProps extends Question {
  open: boolean
  onOpenChange: (open: boolean) => void
}

interface Question {
  title: string
  description?: ReactNode
  children?: ReactNode
  confirmLabel: string
  destructive?: boolean
  typeToConfirm?: string | null | undefined
  onConfirm: () => Promise<unknown>
}

export function ActionDialog({ open, onOpenChange, ...question }: ActionDialogProps) {
  const sending = useSending()
  function close() {
    sending.clearError() // so that the next question opens without it
    onOpenChange(false)
  }
  return (
    <Dialog open={open} onOpenChange={() => sending.isBusy || close()}>
      <DialogContent className="max-w-110" hideClose={sending.isBusy}>
        <QuestionForm {...question} sending={sending} close={close} />
      </DialogContent>
    </Dialog>
  )
}

/** The form is created anew with each opening, so that nothing typed before is left. */
function QuestionForm({
  title,
  description,
  children,
  confirmLabel,
  destructive = true,
  typeToConfirm,
  onConfirm,
  sending: { isBusy, error, send },
  close,
}: Question & { sending: Sending; close: () => void }) {
  const [typed, setTyped] = useState('')
  const isReady = !isBusy && (!typeToConfirm || typed === typeToConfirm)

  async function confirm(event: FormEvent) {
    event.preventDefault()
    if (isReady && (await send(onConfirm))) close()
  }

  return (
    <>
      <DialogHeader>
        <DialogTitle className="wrap-anywhere">{title}</DialogTitle>
        <DialogDescription className="wrap-anywhere">{description}</DialogDescription>
      </DialogHeader>
      <form onSubmit={(event) => void confirm(event)} className="contents">
        <SentFields isSent={isBusy}>
          {children}
          {typeToConfirm && (
            <TypedConfirmation
              expected={typeToConfirm}
              isProduction
              value={typed}
              onChange={setTyped}
            />
          )}
        </SentFields>
        {error !== null && <FieldError>{error}</FieldError>}
        <DialogFooter>
          <Button
            type="button"
            disabled={isBusy}
            data-autofocus={typeToConfirm ? undefined : ''}
            onClick={close}
          >
            Cancel
          </Button>
          <Button
            type="submit"
            variant={destructive ? 'destructive' : 'primary'}
            disabled={!isReady}
          >
            {isBusy && <Spinner />} {confirmLabel}
          </Button>
        </DialogFooter>
      </form>
    </>
  )
}
