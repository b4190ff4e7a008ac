// What a commit would change, in a few words: "2 updates, 1 insert".

import { plural } from '../../../shared/plural'
import { isChangedCell, rowIdOf, type PendingEdit } from '../session/pending-edit'

/**
 * Updates are counted by row and the rest by edit: three changed cells, two of them in one row,
 * give "2 updates". Kinds with a count of zero are left out, and an empty list gives "no changes".
 */
export function summarizeEdits(edits: readonly PendingEdit[]): string {
  const count = (wanted: PendingEdit['kind']) => edits.filter(({ kind }) => kind === wanted).length
  const parts = [
    part(new Set(edits.filter(isChangedCell).map(rowIdOf)).size, 'update'),
    part(count('insert'), 'insert'),
    part(count('delete'), 'delete'),
  ]
  return parts.filter((part) => part !== '').join(', ') || 'no changes'
}

function part(count: number, noun: string): string {
  return count === 0 ? '' : `${count} ${plural(count, noun)}`
}
