// The notebook of each connection, kept while the user types.

import { create } from 'zustand'
import type { NotebookSchema } from '../../../shared/workspace/workspace-files'
import { remember, remembered, store } from '../../base/page-storage'
import { isRecord } from '../../../shared/is-record'
import { storedTexts } from '../stored/stored-texts'
import { LAST_MOMENTS, PERSIST_DEBOUNCE_MS } from '../tabs/tab-persistence'

export type StoredCell = NotebookSchema['cells'][number]

export const LEGACY_DRAFT_KEY = 'ketrel:notebook:draft' // the one notebook of earlier versions

const DRAFT_PREFIX = 'ketrel.notebook.draft:'

const drafts = storedTexts({
  texts: DRAFT_PREFIX,
  times: 'ketrel.notebook.savedAt:',
  copies: 'notebook:',
})

export const bringBackLostDrafts = drafts.bringBackLost

export function draftId(connectionId: string | null): string {
  return connectionId || 'default'
}

/** The stored cells of a connection. The first connection without any takes over those of earlier versions. */
export function loadDraft(connectionId: string | null): StoredCell[] {
  const id = draftId(connectionId)
  const own = parseCells(drafts.read(id))
  const legacy = own.length === 0 ? remembered(LEGACY_DRAFT_KEY) : null
  if (legacy === null) return own
  const cells = parseCells(legacy)
  try {
    if (cells.length > 0) store(DRAFT_PREFIX + id, legacy)
    remember(LEGACY_DRAFT_KEY, null)
  } catch {
    // it stays where it was
  }
  return cells
}

/** Whether the connection has a notebook that somebody wrote in. */
export function hasDraft(connectionId: string): boolean {
  return hasContent(parseCells(drafts.read(draftId(connectionId))))
}

/** The notebooks whose last changes a restart would not bring back. */
export const useUnkeptDrafts = create<{ readonly ids: ReadonlySet<string> }>()(() => ({
  ids: new Set(),
}))

const unwritten = new Map<string, string | null>()
const newest = new Map<string, string | null>()
let timer: ReturnType<typeof setTimeout> | undefined
let settled: Promise<unknown> = Promise.resolve()

/** Stores the cells at once in the page's storage, and a moment later as a copy that survives a crash. */
export function saveDraft(connectionId: string | null, cells: readonly StoredCell[]): void {
  const id = draftId(connectionId)
  const text = cells.length === 0 ? null : JSON.stringify(cells.map(storedCell))
  remember(DRAFT_PREFIX + id, text)
  unwritten.set(id, text)
  clearTimeout(timer)
  timer = setTimeout(writeDrafts, PERSIST_DEBOUNCE_MS)
}

/** Resolves when it is known whether a restart brings back what was typed. */
export async function flushDrafts(): Promise<void> {
  writeDrafts()
  await settled
}

function writeDrafts(): void {
  clearTimeout(timer)
  for (const [id, text] of unwritten) {
    newest.set(id, text)
    settled = Promise.all([settled, noteOutcome(id, text)])
  }
  unwritten.clear()
}

async function noteOutcome(id: string, text: string | null): Promise<void> {
  const isKept = await drafts.write(id, text)
  if (newest.get(id) !== text) return
  const ids = new Set(useUnkeptDrafts.getState().ids)
  if (isKept || text === null ? ids.delete(id) : !ids.has(id) && ids.add(id)) {
    useUnkeptDrafts.setState({ ids })
  }
}

for (const moment of LAST_MOMENTS) globalThis.addEventListener?.(moment, writeDrafts)

/** The cell without what a run or the screen adds to it. */
export function storedCell({ id, kind, content }: StoredCell): StoredCell {
  return { id, kind, content }
}

export function hasContent(cells: readonly StoredCell[]): boolean {
  return cells.some(({ content }) => content.trim() !== '')
}

/** Reads stored cells, and leaves out those that cannot be read. */
export function parseCells(text: string | null): StoredCell[] {
  let value: unknown
  try {
    value = JSON.parse(text || 'null')
  } catch {
    return []
  }
  if (!Array.isArray(value)) return []
  return value.filter(isRecord).flatMap(({ id, kind, content }) => {
    if (typeof id !== 'string' || (kind !== 'sql' && kind !== 'md')) return []
    return [{ id, kind, content: typeof content === 'string' ? content : '' }]
  })
}
