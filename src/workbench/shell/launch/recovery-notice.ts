// What the user reads about work that came back after a crash, and about what did not.

import { plural } from '../../../shared/plural'
import type { LaunchRecoveryInfo, RecoveryJournal } from '../../../shared/recovery/recovery-journal'

export interface RecoveryOutcome {
  readonly cause: LaunchRecoveryInfo['cause']
  readonly tabs: number
  readonly edits: number
  readonly txnActive: boolean
  readonly maybeCommitted?: number // edits whose commit was under way
  readonly omitted?: RecoveryJournal['omitted']
}

const titles = {
  renderer: 'The Ketrel window crashed and was reloaded',
  exit: 'Ketrel closed unexpectedly',
}

/**
 * Each sentence is built on its own and is falsy when it does not apply, so the final filter and
 * join yield only the relevant ones, in this fixed order.
 */
export function recoveryNotice(outcome: RecoveryOutcome): { title: string; detail: string } {
  const { cause, tabs, edits, txnActive, maybeCommitted = 0, omitted } = outcome
  // A count of 0 stays in the list as 0 and is filtered out below: 2 tabs and 0 edits read
  // "Restored 2 tabs."
  const restored = [
    tabs && `${tabs} ${plural(tabs, 'tab')}`,
    edits && `${edits} ${plural(edits, 'unsaved edit')}`,
  ]
  const lostEdits = omitted?.edits ?? 0
  const lostTabs = omitted?.tabs ?? []
  // The warning about edits in mid-commit replaces the reminder about staged edits, since some of
  // them may already be in the database. Of the tabs that were too large, the count covers all but
  // only three are named: four tabs a to d give "4 SQL tabs (a, b, c)".
  const sentences = [
    tabs + edits > 0
      ? `Restored ${restored.filter(Boolean).join(' and ')}.`
      : 'There was nothing to restore.',
    txnActive &&
      'Your open transaction was rolled back, so its changes are gone. Run it again if you still need them.',
    maybeCommitted > 0
      ? `${maybeCommitted} ${plural(maybeCommitted, 'edit')} ${maybeCommitted === 1 ? 'was' : 'were'} being committed when Ketrel stopped and may already be saved. Check the data before committing.`
      : edits > 0 && 'Staged edits are not committed until you commit them.',
    lostEdits > 0 &&
      `${lostEdits} ${plural(lostEdits, 'edit')} could not be saved and ${lostEdits === 1 ? 'is' : 'are'} lost.`,
    lostTabs.length > 0 &&
      `${lostTabs.length} ${plural(lostTabs.length, 'SQL tab')} (${lostTabs.slice(0, 3).join(', ')}) ${lostTabs.length === 1 ? 'was' : 'were'} too large to save.`,
  ]
  // Without a cause the work is not tied to a crash just now, so the title speaks of an earlier
  // session.
  const title = cause ? titles[cause] : 'Restored unsaved work from an earlier session'
  return { title, detail: sentences.filter(Boolean).join(' ') }
}
