// The notebook of each connection, kept in the page's storage while the user types.

import type { NotebookSchema } from '../../../shared/workspace/workspace-files'
import { remember, remembered, store } from '../../base/page-storage'
import { isRecord } from '../../../shared/is-record'

export type StoredCell = NotebookSchema['cells'][number]

export const LEGACY_DRAFT_KEY = 'ketrel:notebook:draft' // the one notebook of earlier versions

export function draftKey(connectionId: string | null): string {
  return `ketrel.notebook.draft:${connectionId || 'default'}`
}

/** The first connection without cells of its own takes over those of earlier versions. */
export function loadDraft(connectionId: string | null): StoredCell[] {
  const own = parseCells(remembered(draftKey(connectionId)))
  const legacy = own.length === 0 ? remembered(LEGACY_DRAFT_KEY) : null
  if (legacy === null) return own
  const cells = parseCells(legacy)
  if (cells.length === 0 || saveDraft(connectionId, cells)) remember(LEGACY_DRAFT_KEY, null)
  return cells
}

/** Whether a restart will find the cells. */
export function saveDraft(connectionId: string | null, cells: readonly StoredCell[]): boolean {
  try {
    store(draftKey(connectionId), cells.length === 0 ? null : JSON.stringify(cells.map(storedCell)))
    return true
  } catch {
    return false
  }
}

/** Without what a run or the screen adds to it. */
export function storedCell({ id, kind, content }: StoredCell): StoredCell {
  return { id, kind, content }
}

export function hasContent(cells: readonly StoredCell[]): boolean {
  return cells.some(({ content }) => content.trim() !== '')
}

/** What cannot be read is left out. */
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
