// The staged edits of all tabs, by tab. Map and lists are replaced at every change, so that a view of one tab
// is drawn again only when its own list is another one.

import type { SessionSet } from '../session/session'
import type {
  PendingEdit,
  PendingEdits,
  PendingEditsError,
  PendingEditsErrors,
} from '../session/pending-edit'

const none: readonly PendingEdit[] = []

export function editsOf(edits: PendingEdits, tabId: string | undefined): readonly PendingEdit[] {
  return (tabId !== undefined ? edits.get(tabId) : undefined) ?? none
}

export function pendingEditCount(edits: PendingEdits): number {
  let count = 0
  for (const list of edits.values()) count += list.length
  return count
}

export function tabsWithEdits(edits: PendingEdits): Set<string> {
  return new Set(edits.keys())
}

export function withTabEdits(
  edits: PendingEdits,
  tabId: string,
  list: readonly PendingEdit[],
): PendingEdits {
  const changed = new Map(edits)
  if (list.length > 0) changed.set(tabId, list)
  else changed.delete(tabId)
  return changed
}

export function withoutTabEdits(edits: PendingEdits, tabIds: Iterable<string>): PendingEdits {
  const kept = new Map(edits)
  for (const tabId of tabIds) kept.delete(tabId)
  return kept.size === edits.size ? edits : kept
}

/** Adds why a tab's edits were not saved, behind those of the other tabs. */
export function withError(
  errors: PendingEditsErrors,
  tabId: string,
  error: PendingEditsError,
): PendingEditsErrors {
  return new Map([...errorsElsewhere(errors, tabId), [tabId, error]])
}

/** The failures that are shown, without this tab's, which counts no more. */
export function errorsElsewhere(errors: PendingEditsErrors, tabId: string): PendingEditsErrors {
  return errors.has(tabId) ? new Map([...errors].filter(([id]) => id !== tabId)) : errors
}

/**
 * Hands the edits to the session that took the place of a lost one. They name their rows by key,
 * so they can still be saved.
 */
export function restampEdits(edits: PendingEdits, connectionGen: number): PendingEdits {
  return new Map(
    [...edits].map(([tabId, list]) => [tabId, list.map((edit) => ({ ...edit, connectionGen }))]),
  )
}

export function discardAllPendingEdits(set: SessionSet): void {
  set({
    pendingEditsByTab: new Map(),
    pendingEditsErrors: new Map(),
    editConflicts: null,
    editConflictsOpen: false,
  })
}
