// Short notes that the assistant reads with every request about a saved connection.

import { z } from 'zod'

const id = z.string().min(1)
const text = z.string().max(5000)

export const MemoryNote = z.object({
  id: z.string(),
  connectionId: z.string(),
  text: z.string(),
  source: z.string(), // user, agent, or mcp: and the name of the client that proposed the note
  createdAt: z.number(),
  updatedAt: z.number(),
})
export type MemoryNote = z.infer<typeof MemoryNote>

export const MemoryAddRequest = z.object({
  connectionId: id,
  text,
  source: z.string().refine(isMemorySource, 'Unknown source for a note.').default('user'),
})
export type MemoryAddRequest = z.infer<typeof MemoryAddRequest>

export const MemoryUpdateRequest = z.object({ connectionId: id, id, text })
export type MemoryUpdateRequest = z.infer<typeof MemoryUpdateRequest>

export const MemoryDeleteRequest = z.object({ connectionId: id, id })
export type MemoryDeleteRequest = z.infer<typeof MemoryDeleteRequest>

export function isMemorySource(source: string): boolean {
  return /^(?:user|agent|mcp:.{1,80})$/.test(source)
}

export function memorySourceLabel(source: string): string {
  if (source === 'user') return 'You'
  if (source === 'agent') return 'Assistant'
  if (!source.startsWith('mcp:')) return source
  return source.slice('mcp:'.length).trim() || 'MCP client'
}
