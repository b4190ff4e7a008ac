/*
 * Provides the frame shared by dialogs that stage something new: the dialog with its title and
 * target table, the form with its buttons, and a helper that turns a failed build into a message.
 * A caller puts StagingForm inside StagingDialog and passes it the result of problemOf as problem.
 * A null problem is what allows submitting.
 */
import type { FormEvent, ReactNode } from 'react'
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

export interface StagingDialogProps {
  open: boolean
  schema: string
  table: string
  columns: readonly string[] // the names on offer
  onCancel: () => void
}

/** Describes something new for a table. Its form is built afresh each time it opens. */
export function StagingDialog({
  open,
  title,
  schema,
  table,
  onCancel,
  children,
}: Omit<StagingDialogProps, 'columns'> & { title: string; children: ReactNode }) {
  // Only closing is reported, and it counts as cancelling. The owner has to set open to false for
  // the dialog to go away.
  return (
    <Dialog open={open} onOpenChange={(open) => !open && onCancel()}>
      <DialogContent className="max-w-120 grid-rows-[auto_minmax(0,1fr)] overflow-hidden">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>
            On{' '}
            <span className="font-mono">
              {schema}.{table}
            </span>
            . Staged until you press Apply.
          </DialogDescription>
        </DialogHeader>
        {children}
      </DialogContent>
    </Dialog>
  )
}

export function StagingForm({
  problem,
  showsProblem,
  submitLabel,
  onSubmit,
  onCancel,
  children,
}: {
  problem: string | null
  /**
   * Affects the message alone: the submit button is disabled by a problem even while the message
   * is hidden.
   */
  showsProblem: boolean // false while nothing was entered yet
  submitLabel: string
  onSubmit: () => void
  onCancel: () => void
  children: ReactNode
}) {
  function submit(event: FormEvent) {
    // Otherwise the browser would send the form itself and load a page.
    event.preventDefault()
    // React events bubble through the component tree even out of a portal, so a form around the
    // dialog would receive this submit too.
    event.stopPropagation()
    if (problem === null) onSubmit()
  }
  return (
    <form onSubmit={submit} className="flex min-h-0 flex-col gap-4">
      <div className="-mx-5 flex min-h-0 flex-col gap-3 overflow-y-auto px-5 py-0.5">
        {children}
      </div>
      {showsProblem && problem !== null && <FieldError>{problem}</FieldError>}
      <DialogFooter>
        <Button type="button" onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={problem !== null}>
          {submitLabel}
        </Button>
      </DialogFooter>
    </form>
  )
}

/** Returns why this cannot be put into SQL, or null when it can. */
export function problemOf(build: () => unknown): string | null {
  // Only whether the build throws matters here, and its result is discarded.
  try {
    build()
    return null
  } catch (error) {
    // JavaScript can throw any value, so one that is not an Error is turned into text.
    return error instanceof Error ? error.message : String(error)
  }
}
