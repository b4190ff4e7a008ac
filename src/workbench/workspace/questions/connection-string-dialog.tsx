/*
 * Takes a pasted connection string and hands it to openPastedConnection on submit. The answer is
 * either null, which lets the dialog close, or a text that is shown under the field. Whether the
 * dialog is on screen is decided by the question in the workspace store, so closing means asking
 * null.
 */
import { useState, type FormEvent } from 'react'
import { openPastedConnection } from '../../store/workspace/open-pasted-connection'
import { ask, useWorkspace } from '../../store/workspace/use-workspace'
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
import { Input } from '../../ui/input'

export function ConnectionStringDialog() {
  const [text, setText] = useState('')
  const [problem, setProblem] = useState<string | null>(null)

  function open(event: FormEvent) {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault()
    // The same test as on the disabled button, so blank text does not reach openPastedConnection.
    if (text.trim() === '') return
    const found = openPastedConnection(text)
    setProblem(found)
    // Closes this dialog, unless the next question has already taken its place.
    if (useWorkspace.getState().question?.kind === 'connectionString' && found === null) ask(null)
  }

  return (
    <Dialog open onOpenChange={() => ask(null)}>
      <DialogContent className="max-w-140">
        <DialogHeader>
          <DialogTitle>Open connection string</DialogTitle>
          <DialogDescription>
            Paste a postgres://, mysql://, redis:// or https:// URL, or a ketrel:// link. The New
            Connection form opens pre-filled; nothing connects until you press Connect.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={open} className="flex flex-col gap-4">
          <div className="flex flex-col gap-1">
            <Input
              aria-label="Connection string"
              aria-invalid={problem !== null || undefined}
              className="font-mono"
              spellCheck={false}
              autoComplete="off"
              value={text}
              placeholder="postgres://app@db.example.com:5432/sales?sslmode=require"
              onChange={({ target }) => {
                setText(target.value)
                // The message belongs to the text that was submitted, so it goes as soon as that
                // text changes.
                setProblem(null)
              }}
            />
            {problem !== null && <FieldError>{problem}</FieldError>}
          </div>
          <DialogFooter>
            <Button type="button" onClick={() => ask(null)}>
              Cancel
            </Button>
            <Button type="submit" variant="primary" disabled={text.trim() === ''}>
              Continue
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}
