/*
 * Shows the notes of the connection that the memory store has in `viewing`, and closes by telling
 * the store. `Memory` loads the notes, filters them by the search and holds the draft and the id
 * of the note being edited, because the dialog must know of unsaved text. `AddForm` and `NoteList`
 * get that state from it and write notes through the store, whose changes come back by the
 * subscription. `UseSwitch` is separate: it changes the settings, not the notes.
 */
import { Bookmark } from 'lucide-react'
import {
  useEffect,
  useId,
  useState,
  type Dispatch,
  type FormEvent,
  type SetStateAction,
} from 'react'
import { MEMORY_MAX_CHARS, MEMORY_MAX_NOTES } from '../../../shared/ai/check-memory-text'
import type { MemoryNote } from '../../../shared/ai/memory-notes'
import { isMemoryEnabled } from '../../../shared/ai/memory-prompt'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { useMemory } from '../../store/ai/memory/use-memory'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { FieldError } from '../../ui/field-error'
import { Hint } from '../../ui/hint'
import { Input } from '../../ui/input'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Switch } from '../../ui/switch'
import { hasOwnEscape, NoteList } from './note-list'

/**
 * The search appears above this number: not with 8 notes, but with 9.
 */
const SEARCH_FROM = 8
/**
 * One array for all renders. A new `[]` from the selector would count as a changed value each time
 * and make the component render again and again.
 */
const NO_NOTES: readonly MemoryNote[] = []

/** The notes of one connection, for whoever writes, corrects or removes them. */
export function MemoryDialog() {
  const viewing = useMemory((memory) => memory.viewing)
  // Only closing is handled here; the dialog opens when `viewing` is set. The key gives each
  // connection a fresh `Memory`, so a draft or search does not move from one database to another.
  return (
    <Dialog open={viewing !== null} onOpenChange={(open) => open || useMemory.getState().close()}>
      {viewing && <Memory key={viewing.id} connectionId={viewing.id} name={viewing.name} />}
    </Dialog>
  )
}

function Memory({ connectionId, name }: { connectionId: string; name: string }) {
  const notes = useMemory((memory) => memory.notes.get(connectionId) ?? NO_NOTES)
  // Kept here and not in `AddForm`, since `isChanged` below depends on it.
  const [draft, setDraft] = useState('')
  // A single id, so starting to edit one note ends the edit of another.
  const [editingId, setEditingId] = useState<string>()
  const [query, setQuery] = useState('')
  // `void` keeps the promise from being returned, as React would take it for a cleanup function.
  useEffect(() => void useMemory.getState().load(connectionId), [connectionId])
  const wanted = query.trim().toLowerCase()
  // An empty search is contained in every text and so finds all notes. " Orders " finds
  // "orders.amount is in cents", as case and outer spaces do not count.
  const found = notes.filter(({ text }) => text.toLowerCase().includes(wanted))
  // Looks among the found notes, because a note that the search hides has no edit form on the
  // screen and so no text that could be lost.
  const isEditing = found.some(({ id }) => id === editingId)
  // The limit, the count and the "No notes yet" text go by all notes, not the found ones. A search
  // without a match therefore still reaches `NoteList`, which has its own message for it.
  return (
    <DialogContent
      isChanged={draft.trim() !== '' || isEditing}
      className="flex max-w-130 flex-col gap-3 overflow-hidden"
      onEscapeKeyDown={(event) => hasOwnEscape(event) && event.preventDefault()}
    >
      <DialogHeader>
        <DialogTitle className="flex min-w-0 items-center gap-2">
          <Bookmark className="size-4 text-fg-2" />
          <span className="truncate">Memory for {useConnectionLabel()({ name })}</span>
        </DialogTitle>
        <DialogDescription>
          Short notes the assistant reads with every request about this database.
        </DialogDescription>
      </DialogHeader>
      <UseSwitch connectionId={connectionId} />
      <AddForm
        connectionId={connectionId}
        draft={draft}
        setDraft={setDraft}
        isFull={notes.length >= MEMORY_MAX_NOTES}
      />
      {notes.length > SEARCH_FROM && (
        <SidebarSearch value={query} onChange={setQuery} placeholder="Search notes" />
      )}
      {notes.length === 0 ? (
        <div className="rounded-sm border border-dashed border-line-strong px-4 py-5 text-center">
          <p className="font-medium">No notes yet.</p>
          <Hint className="mt-1">
            Write what the assistant cannot guess, like “active customer = status 'A' and an order
            in the last 90 days” or “ignore schema legacy_*”. It may also suggest notes as you chat.
          </Hint>
        </div>
      ) : (
        <NoteList
          connectionId={connectionId}
          editingId={editingId}
          setEditingId={setEditingId}
          notes={found}
        />
      )}
      <Hint>
        {notes.length} of {MEMORY_MAX_NOTES} notes. Passwords and keys are never kept.
      </Hint>
    </DialogContent>
  )
}

function UseSwitch({ connectionId }: { connectionId: string }) {
  const isOn = useSession((session) => isMemoryEnabled(connectionId, session.settings))
  const id = useId()

  function toggle(use: boolean) {
    const { settings, updateSettings } = useSession.getState()
    // The setting is one record for all connections, so the other entries are copied: `{ a: true
    // }` becomes `{ a: true, b: false }` when b is switched off.
    const connectionAiMemory = { ...settings.connectionAiMemory, [connectionId]: use }
    // Not awaited. The switch shows what the session holds, so it moves when the settings there
    // change.
    void updateSettings({ connectionAiMemory })
  }

  return (
    <div className="flex items-center gap-3 rounded-sm bg-control px-3 py-2">
      <label htmlFor={id} className="min-w-0 flex-1">
        Use memory for this connection
        <Hint>{isOn ? 'Notes are sent with AI requests.' : 'Off: no notes are sent.'}</Hint>
      </label>
      <Switch
        id={id}
        aria-label="Use memory for this connection"
        checked={isOn}
        onCheckedChange={toggle}
      />
    </div>
  )
}

function AddForm({
  connectionId,
  draft,
  setDraft,
  isFull,
}: {
  connectionId: string
  draft: string
  setDraft: Dispatch<SetStateAction<string>>
  /**
   * Blocks adding by the button and by the form alike; text can still be typed.
   */
  isFull: boolean
}) {
  const [error, setError] = useState<string>()

  async function add(event: FormEvent) {
    event.preventDefault()
    if (!draft.trim() || isFull) return
    setDraft('') // for the next note, which may be typed before the answer comes
    // `draft` is the value from the render in which the form was sent, so it still holds the text
    // after the field was emptied. It is sent as typed; trimming only served to test for
    // emptiness.
    const answer = await useMemory.getState().add(connectionId, draft)
    setError(answer.ok ? undefined : answer.error)
    // Gives a refused text back only if the field is still empty. If the user has begun another
    // note by then, that one stays.
    if (!answer.ok) setDraft((next) => next || draft)
  }

  return (
    <form className="flex flex-col gap-1" onSubmit={(event) => void add(event)}>
      <div className="flex gap-2">
        <Input
          value={draft}
          maxLength={MEMORY_MAX_CHARS * 2}
          placeholder="Add a note, e.g. orders.amount is in cents"
          aria-label="New note"
          aria-invalid={error !== undefined ? true : undefined}
          onChange={(event) => {
            setDraft(event.target.value)
            // The error was about the text as it was sent, so it goes with the first change.
            setError(undefined)
          }}
          className="h-7"
        />
        <Button type="submit" disabled={!draft.trim() || isFull}>
          Add note
        </Button>
      </div>
      {error !== undefined && <FieldError>{error}</FieldError>}
    </form>
  )
}
