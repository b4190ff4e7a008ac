// The copies of rows that still lack what the page doesn't hold. They can be typed into at once, but a commit waits for
// them. Each is known by the loaded values that it began with, which copies of the copy share.

import { isNewRow, type NewRow, type PendingEdit } from '../session/pending-edit'

const unfilled = new WeakMap<object, Promise<unknown>>()

export function noteFilling(copied: NonNullable<NewRow['copied']>, filling: Promise<unknown>) {
  unfilled.set(copied, filling)
}

/** Resolves when all copies among these edits are whole; undefined when they are. */
export function copiesFilled(edits: readonly PendingEdit[]): Promise<unknown> | undefined {
  const waits = edits.filter(isNewRow).flatMap(({ copied }) => unfilled.get(copied ?? {}) ?? [])
  return waits.length > 0 ? Promise.allSettled(waits) : undefined
}
