/*
 * Lists notes as rows, of which the one with `editingId` is replaced by a form. The id belongs to
 * the parent, so the list only asks for changes through `setEditingId`, while the form keeps its
 * text and error to itself. Saving goes to the memory store and deleting to `deleteNote`, which
 * reports by toasts. The form marks its element so that the surrounding dialog can tell, with
 * `hasOwnEscape`, that an Escape pressed there should end the edit and leave the dialog open.
 */
import { Check, Pencil, Trash2, X } from 'lucide-react'
import { useState, type FormEvent } from 'react'
import { memorySourceLabel, type MemoryNote } from '../../../shared/ai/memory-notes'
import { useMemory } from '../../store/ai/memory/use-memory'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { FieldError } from '../../ui/field-error'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { relativeTime } from '../../ui/relative-time'
import { deleteNote } from './delete-note'

/**
 * Shortens the note only in the labels of its buttons; the row shows it whole.
 */
const MAX_NAME_CHARS = 40

/** Marks what Escape ends by itself, without closing the dialog around it. */
const OWN_ESCAPE = { 'data-own-escape': '' }

/**
 * Checks the target and the elements around it, so it holds for the input and for both buttons of
 * the form. The target of an event need not be an element, hence the first test.
 */
export function hasOwnEscape({ target }: Event): boolean {
  return target instanceof Element && target.closest('[data-own-escape]') !== null
}

export function NoteList({
  connectionId,
  notes,
  editingId,
  setEditingId,
}: {
  connectionId: string
  notes: readonly MemoryNote[]
  /**
   * Undefined while no note is being edited.
   */
  editingId: string | undefined
  setEditingId: (id: string | undefined) => void
}) {
  // An empty list here means that the search found nothing, since the dialog shows another text
  // when there are no notes at all.
  return (
    <ul
      aria-label="Notes"
      className="-mx-2 max-h-80 min-h-0 divide-y divide-line overflow-y-auto px-2"
    >
      {notes.length === 0 && <li className="py-2 text-fg-2">No note matches.</li>}
      {notes.map((note) => (
        <li key={note.id} className="py-2">
          {note.id === editingId ? (
            <EditForm note={note} onEnd={() => setEditingId(undefined)} />
          ) : (
            <NoteRow
              note={note}
              onEdit={() => setEditingId(note.id)}
              onDelete={() => void deleteNote(connectionId, note)}
            />
          )}
        </li>
      ))}
    </ul>
  )
}

function NoteRow({
  note: { text, source, updatedAt },
  onEdit,
  onDelete,
}: {
  note: MemoryNote
  onEdit: () => void
  onDelete: () => void
}) {
  // Makes the labels differ from row to row for a screen reader, where "Edit" alone would not say
  // which note is meant.
  const name = text.slice(0, MAX_NAME_CHARS)
  return (
    <div className="flex items-start gap-1">
      <div className="min-w-0 flex-1 select-text">
        <p className="wrap-anywhere">{text}</p>
        <p className="mt-1 flex items-center gap-1.5 text-12 text-fg-2">
          <Badge>{memorySourceLabel(source)}</Badge>
          {relativeTime(updatedAt)}
        </p>
      </div>
      <IconButton variant="plain" label={`Edit note: ${name}`} title="Edit" onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton variant="plain" label={`Delete note: ${name}`} title="Delete" onClick={onDelete}>
        <Trash2 />
      </IconButton>
    </div>
  )
}

function EditForm({ note, onEnd }: { note: MemoryNote; onEnd: () => void }) {
  // Takes the note's text once, when the form appears. Cancelling needs no reset, because the form
  // is removed together with its state.
  const [text, setText] = useState(note.text)
  const [error, setError] = useState<string>()

  // Ends the edit only when the store accepts the text. Otherwise the form stays open with what
  // was typed and shows the reason.
  async function save(event: FormEvent) {
    event.preventDefault()
    const answer = await useMemory.getState().update(note.connectionId, note.id, text)
    if (answer.ok) onEnd()
    else setError(answer.error)
  }

  return (
    <form
      {...OWN_ESCAPE}
      className="flex flex-col gap-1.5"
      onSubmit={(event) => void save(event)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        // Keeps the key from the React handlers of the elements around the form. The dialog's own
        // handling of Escape is held back separately, through the mark on the form.
        event.stopPropagation()
        onEnd()
      }}
    >
      <Input
        autoFocus
        value={text}
        aria-label="Edit note"
        aria-invalid={error !== undefined ? true : undefined}
        onChange={(event) => {
          setText(event.target.value)
          setError(undefined)
        }}
      />
      {error !== undefined && <FieldError>{error}</FieldError>}
      <div className="flex gap-1.5">
        <Button type="submit" size="sm" aria-label="Save note">
          <Check /> Save
        </Button>
        <Button type="button" size="sm" variant="ghost" onClick={onEnd}>
          <X /> Cancel
        </Button>
      </div>
    </form>
  )
}
