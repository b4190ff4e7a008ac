// Removes a note and offers for a moment to bring it back.

import type { MemoryNote } from '../../../shared/ai/memory-notes'
import { isMemoryEnabled } from '../../../shared/ai/memory-prompt'
import { errorText } from '../../../shared/errors/error-text'
import { useMemory } from '../../store/ai/memory/use-memory'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'

/**
 * Eight seconds in milliseconds, given only to the toast with Undo. The two warnings are pushed
 * without a duration.
 */
const UNDO_FOR_MS = 8_000

export async function deleteNote(connectionId: string, note: MemoryNote): Promise<void> {
  const toasts = useUpdateToasts.getState()
  try {
    // Awaited first, so that Undo is offered only for a note that is really gone.
    await useMemory.getState().remove(connectionId, note.id)
  } catch (error) {
    toasts.push({
      tone: 'warn',
      title: 'The note was not deleted',
      detail: errorText(error),
      actions: [],
    })
    return
  }
  // `restore` needs this handle to take the toast away. It can use it although it is declared
  // below, since it runs only on a click.
  const toast = toasts.push(
    {
      tone: 'info',
      title: 'Note deleted',
      actions: [{ label: 'Undo', run: () => void restore() }],
    },
    UNDO_FOR_MS,
  )

  // Adds the note anew: only its text and source are handed over, not its old id or time.
  async function restore(): Promise<void> {
    const answer = await useMemory.getState().add(connectionId, note.text, sourceFor(note))
    toasts.dismiss(toast)
    if (answer.ok) return
    // Quotes the text, because the note has already been removed and the user may want to write it
    // again.
    toasts.push({
      tone: 'warn',
      title: 'The note was not brought back',
      detail: `${answer.error} It read: ${note.text}`,
      actions: [],
    })
  }
}

/** Returns the source under which the note comes back: while memory is off, the assistant's would be refused. */
function sourceFor({ connectionId, source }: MemoryNote): string {
  // Read when Undo is clicked, since memory may have been switched off after the deletion.
  const { settings } = useSession.getState()
  return source === 'agent' && isMemoryEnabled(connectionId, settings) ? 'agent' : 'user'
}
