// The copies of rows that still lack what the page doesn't hold. They can be typed into at once, but a commit waits for
// them. Each is known by the loaded values that it began with, which copies of the copy share.

import { isNewRow, type NewRow, type PendingEdit } from '../session/pending-edit'

const unfilled = new WeakMap<object, () => Promise<void>>()

/** Fills the copies now. Where that fails, the next commit tries it again. */
export function fillCopies(
  copied: NonNullable<NewRow['copied']>,
  fill: () => Promise<void>,
): Promise<void> {
  let filling: Promise<void> | undefined
  const fillOnce = () => (filling ??= fill().finally(() => (filling = undefined)))
  unfilled.set(copied, fillOnce)
  return fillOnce()
}

export function isUnfilled(edit: PendingEdit): boolean {
  return isNewRow(edit) && unfilled.has(edit.copied ?? {})
}

/** Resolves when nothing more can be done for the copies among these edits; undefined when all are whole. */
export function copiesFilled(edits: readonly PendingEdit[]): Promise<unknown> | undefined {
  const waits = edits.filter(isNewRow).flatMap(({ copied }) => unfilled.get(copied ?? {})?.() ?? [])
  return waits.length > 0 ? Promise.allSettled(waits) : undefined
}
