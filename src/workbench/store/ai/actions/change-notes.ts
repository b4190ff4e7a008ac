// Keeps or removes a note that the user has approved.

import { isMemoryEnabled } from '../../../../shared/ai/memory-prompt'
import type { AgentAction } from '../../../../shared/ai/normalize-action'
import { ipc } from '../../../base/ipc'
import { useMemory } from '../memory/use-memory'
import type { CardPatch } from '../../session/agent-card'
import type { CardRun } from './card-desk'

const LONGEST_SOURCE = 84

export async function changeNotes(
  run: CardRun,
  action: Extract<AgentAction, { name: 'remember' | 'forget' }>,
): Promise<void> {
  const { desk, card } = run
  const { id, connectionId } = card
  if (connectionId === null) {
    desk.settle(id, 'failed', 'No connection. Nothing was saved.')
  } else if (action.name === 'remember') {
    await remember(run, connectionId, card.memoryText ?? action.text)
  } else {
    await useMemory.getState().remove(connectionId, action.id)
    applied(run, 'Forgotten.')
  }
}

async function remember(run: CardRun, connectionId: string, text: string): Promise<void> {
  const { store, desk, card } = run
  const { id, client, requestId, callId } = card
  if (!isMemoryEnabled(connectionId, store.getState().settings)) {
    desk.settle(id, 'failed', 'Memory is off for this connection. Nothing was saved.')
    return
  }
  const source = client === undefined ? 'agent' : `mcp:${client}`.slice(0, LONGEST_SOURCE)
  const answer = await useMemory.getState().add(connectionId, text, source)
  if (answer.ok) return applied(run, 'Remembered.', { memoryId: answer.note.id })
  if (!desk.findOpen(id)) return
  // The user may correct the text and approve again. Until then an outside client may withdraw the note.
  desk.patch(id, { status: 'pending', note: answer.error })
  ipc.ai.actionApproved(requestId, callId, false).catch(() => {})
}

/** Marks the card as applied even if it was cancelled meanwhile: the note has been changed all the same. */
function applied({ desk, card: { id } }: CardRun, note: string, patch: CardPatch = {}): void {
  if (!desk.settle(id, 'applied', note, { patch }))
    desk.patch(id, { ...patch, status: 'applied', note })
}
