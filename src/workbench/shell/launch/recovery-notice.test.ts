/*
 * Runs recoveryNotice over a table of outcomes and compares the whole detail string, so wording,
 * order and singular or plural forms are all pinned, while the title is not checked. Each row
 * spreads an empty outcome and overrides only the fields it is about.
 */
import { expect, test } from 'vitest'
import { recoveryNotice } from './recovery-notice'

const nothing = { cause: null, tabs: 0, edits: 0, txnActive: false }

test.each([
  [nothing, 'There was nothing to restore.'],
  [
    { ...nothing, tabs: 2, edits: 1 },
    'Restored 2 tabs and 1 unsaved edit. Staged edits are not committed until you commit them.',
  ],
  [
    { ...nothing, edits: 2, txnActive: true, maybeCommitted: 1 },
    'Restored 2 unsaved edits. Your open transaction was rolled back, so its changes are gone. Run it again if you still need them. 1 edit was being committed when Ketrel stopped and may already be saved. Check the data before committing.',
  ],
  [
    { ...nothing, tabs: 1, omitted: { edits: 2, tabs: ['a', 'b', 'c', 'd'] } },
    'Restored 1 tab. 2 edits could not be saved and are lost. 4 SQL tabs (a, b, c) were too large to save.',
  ],
])('%o', (outcome, detail) => {
  expect(recoveryNotice(outcome).detail).toBe(detail)
})
