/*
 * A one-line form whose text is owned by the parent: typing goes out through onChange, and onSave
 * carries no name because the parent already has it.
 */
import type { FormEvent, KeyboardEvent } from 'react'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'

export interface NamingRowProps {
  name: string
  onChange: (name: string) => void
  onSave: () => void
  onCancel: () => void
}

/** Asks above a sidebar list what a new query is to be called. */
export function NamingRow({ name, onChange, onSave, onCancel }: NamingRowProps) {
  function submit(event: FormEvent) {
    // Without this the browser would submit the form and reload the page.
    event.preventDefault()
    // Enter can submit too, so blank names are refused here as well as by the disabled button. The
    // name itself is not trimmed.
    if (name.trim()) onSave()
  }

  function cancel(event: KeyboardEvent) {
    // Enter needs no case here, since the form turns it into a submit.
    if (event.key === 'Escape') onCancel()
  }

  return (
    <form onSubmit={submit} className="flex shrink-0 items-center gap-1 px-2 pb-1.5">
      <Input
        autoFocus
        value={name}
        placeholder="Name this query…"
        aria-label="Saved query name"
        autoComplete="off"
        spellCheck={false}
        onFocus={({ target }) => target.select()}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={cancel}
      />
      <Button type="submit" size="sm" disabled={!name.trim()}>
        Save
      </Button>
    </form>
  )
}
