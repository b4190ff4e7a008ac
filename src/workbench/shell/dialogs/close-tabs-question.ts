// What closing these tabs would lose, in words.

import { plural } from '../../../shared/plural'
import type { CloseTabsRequest } from '../../store/session/tabs'

/**
 * `CloseTabsDialog` spreads the result into its props. Uncommitted edits outrank unsaved text: for
 * tabs `a` and `b` with 3 edits the title is “Discard 3 changes?”, and the description names both
 * tabs and mentions the SQL in passing.
 */
export function closeTabsQuestion({
  dirtyTitles,
  editCount = 0,
}: Pick<CloseTabsRequest, 'dirtyTitles' | 'editCount'>) {
  // Used only when there is exactly one title. The default makes it a string for an empty list as
  // well.
  const [first = ''] = dirtyTitles
  const isSingle = dirtyTitles.length === 1
  const titles = dirtyTitles.join(', ')
  if (editCount > 0) {
    const changes = `${editCount} uncommitted ${plural(editCount, 'change')}`
    return {
      title: `Discard ${editCount} ${plural(editCount, 'change')}?`,
      description: isSingle
        ? `“${first}” has ${changes}. Closing it discards ${editCount === 1 ? 'it' : 'them'}.`
        : `${changes} (and any unsaved SQL) in ${titles} will be discarded.`,
      confirmLabel: 'Discard and close',
    }
  }
  return isSingle
    ? {
        title: `Close “${first}” without saving?`,
        description:
          'The SQL in this tab has not been saved to a file or saved query. Closing it discards the text.',
        confirmLabel: 'Close tab',
      }
    : {
        title: `Close ${dirtyTitles.length} tabs without saving?`,
        description: `Unsaved SQL in ${titles} will be discarded.`,
        confirmLabel: 'Close tabs',
      }
}
