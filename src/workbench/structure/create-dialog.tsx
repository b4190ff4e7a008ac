// What the dialogs that make or fill a table have in common, and the form above the SQL that makes one.

import { useState, type FormEvent, type ReactNode } from 'react'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../ui/dialog'
import { FieldError } from '../ui/field-error'
import { SentFields } from '../ui/sent-fields'
import { useDiscardQuestion } from '../ui/use-discard-question'
import type { NewRelation } from './use-creation'

export interface CreateDialogProps {
  open: boolean
  title: string
  description: string
  isChanged?: boolean // by default, once something was typed
  onClose: () => void
  children: ReactNode
}

/** A dialog in which Escape and × ask before they discard what was entered. Its own buttons do not ask. */
export function CreateDialog({ open, title, description, onClose, ...content }: CreateDialogProps) {
  // Set by the first input event from any field inside and not reset by deleting the text again.
  const [isTyped, setTyped] = useState(false)
  // Only undefined falls back to what was typed. A caller that passes false is believed, even
  // after typing.
  const { isChanged = isTyped, children } = content
  // Gets false while there is nothing to lose, and otherwise the words for what would be lost.
  const [askFirst, question] = useDiscardQuestion(isChanged && 'what you entered')
  // Requests to close from the dialog itself pass through the question. Buttons among the children
  // call their own handlers and so go round it.
  return (
    <Dialog open={open} onOpenChange={() => askFirst(onClose)}>
      <DialogContent
        isChanged={isChanged}
        onInput={() => setTyped(true)}
        className="max-w-180 grid-rows-[auto_minmax(0,1fr)] overflow-hidden"
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children}
        {question}
      </DialogContent>
    </Dialog>
  )
}

/**
 * The caller keeps the values and decides with canCreate whether they suffice. This form adds the
 * conditions that hold for any creation and shows the error.
 */
export function CreateForm({
  what,
  canCreate,
  isBusy,
  error,
  onCreate,
  onCancel,
  children,
}: {
  what: NewRelation['what']
  canCreate: boolean
  isBusy: boolean
  /**
   * Null shows nothing. Line breaks in the text are kept.
   */
  error: string | null
  onCreate: () => void
  onCancel: () => void
  children: ReactNode
}) {
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  // Serves both the button and submit, so that no way of sending the form gets past it. While a
  // creation runs, a second one cannot start.
  const isReady = canCreate && !isReadOnly && !isBusy

  function submit(event: FormEvent) {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault()
    if (isReady) onCreate()
  }

  return (
    <form onSubmit={submit} className="flex min-h-0 flex-col gap-4">
      <div className="-mx-5 flex min-h-0 flex-col gap-3 overflow-y-auto px-5 py-0.5">
        <SentFields isSent={isBusy}>{children}</SentFields>
        {isReadOnly && (
          <FieldError>This connection is read-only — {what}s cannot be created.</FieldError>
        )}
        {error !== null && (
          <FieldError className="wrap-anywhere whitespace-pre-wrap">{error}</FieldError>
        )}
      </div>
      <div className="flex justify-end gap-2">
        <Button type="button" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={!isReady}>
          {isBusy ? 'Creating…' : `Create ${what}`}
        </Button>
      </div>
    </form>
  )
}
