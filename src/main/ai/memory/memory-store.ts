// The notes that the user keeps about a database. Every change is checked and made in one step, so that two
// of them cannot both take the last place.

import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { checkMemoryText, type MemoryTextCheck } from '../../../shared/ai/check-memory-text'
import { isMemorySource, type MemoryNote } from '../../../shared/ai/memory-notes'

export type MemoryAnswer =
  { readonly ok: true; readonly note: MemoryNote } | { readonly ok: false; readonly error: string }

/** The connection's secrets, which no note may hold. */
type Secrets = readonly string[]

/** The latest change first. */
export function listMemory(database: Database, connectionId: string): MemoryNote[] {
  // Creation time and id settle ties, so notes changed in the same millisecond keep a stable
  // order.
  const rows = database
    .prepare(`${SELECT} WHERE connection_id = ? ORDER BY updated_at DESC, created_at DESC, id`)
    .all(connectionId)
  return rows.map(toNote)
}

/**
 * Looks in all connections, so the caller has to compare the connection itself.
 */
function getMemory(database: Database, id: string): MemoryNote | null {
  const row = database.prepare(`${SELECT} WHERE id = ?`).get(id)
  return row === undefined ? null : toNote(row)
}

/**
 * Writes nothing. A proposal can be checked with it early, and addMemory checks again because the
 * notes may have changed by then.
 */
export function checkAddMemory(
  database: Database,
  connectionId: string,
  text: string,
  secrets: Secrets = [],
): MemoryTextCheck {
  return checkMemoryText(text, listMemory(database, connectionId), { secrets })
}

/**
 * The calls of better-sqlite3 are synchronous and nothing here awaits, so no other code of this
 * process can run between the check and the insert.
 */
export function addMemory(
  database: Database,
  { connectionId, text, source }: Pick<MemoryNote, 'connectionId' | 'text' | 'source'>,
  secrets: Secrets = [],
): MemoryAnswer {
  if (!isMemorySource(source)) return { ok: false, error: 'Unknown source for a note.' }
  const checked = checkAddMemory(database, connectionId, text, secrets)
  if (!checked.ok) return checked
  const id = randomUUID().replaceAll('-', '')
  const now = Date.now()
  // Stores the text that the check returned, not the one passed in. Both times are equal until the
  // first update.
  const note = { id, connectionId, text: checked.text, source, createdAt: now, updatedAt: now }
  database
    .prepare(
      `INSERT INTO ai_memory (id, connection_id, text, source, created_at, updated_at)
       VALUES (@id, @connectionId, @text, @source, @createdAt, @updatedAt)`,
    )
    .run(note)
  return { ok: true, note }
}

export function updateMemory(
  database: Database,
  { connectionId, id, text }: Pick<MemoryNote, 'connectionId' | 'id' | 'text'>,
  secrets: Secrets = [],
): MemoryAnswer {
  const note = getMemory(database, id)
  // A missing note gives undefined here, so it gets the same answer as a note of another
  // connection.
  if (note?.connectionId !== connectionId) return { ok: false, error: 'That note is gone.' }
  const notes = listMemory(database, connectionId)
  // The list still contains the note being changed, and selfId tells the check which one that is.
  const checked = checkMemoryText(text, notes, { selfId: id, secrets })
  if (!checked.ok) return checked
  const changed = { ...note, text: checked.text, updatedAt: Date.now() }
  database
    .prepare('UPDATE ai_memory SET text = @text, updated_at = @updatedAt WHERE id = @id')
    .run(changed)
  return { ok: true, note: changed }
}

/** Leaves a note of another connection alone. */
export function deleteMemory(database: Database, connectionId: string, id: string): void {
  // When id and connection do not belong together, no row matches and nothing is reported.
  database.prepare('DELETE FROM ai_memory WHERE id = ? AND connection_id = ?').run(id, connectionId)
}

/**
 * The aliases have to match the fields of MemoryNote, as toNote only casts. A row created at 5
 * without an update time reads as updated at 5, and one with neither time as 0.
 */
const SELECT = `SELECT id, connection_id AS connectionId, text, source, coalesce(created_at, 0) AS createdAt,
  coalesce(updated_at, created_at, 0) AS updatedAt FROM ai_memory`

function toNote(row: unknown): MemoryNote {
  return row as MemoryNote
}
