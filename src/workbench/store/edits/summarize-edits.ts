// What a commit would change, in a few words: "2 updates, 1 insert".

import { plural } from '../../../shared/plural'
import { editKind, rowIdOf, type PendingEdit } from './pending-edit'

export function summarizeEdits(edits: readonly PendingEdit[]): string {
  const ofKind = (kind: string) => edits.filter((edit) => editKind(edit) === kind)
  const parts = [
    part(new Set(ofKind('update').map(rowIdOf)).size, 'update'),
    part(ofKind('insert').length, 'insert'),
    part(ofKind('delete').length, 'delete'),
  ]
  return parts.filter((part) => part !== '').join(', ') || 'no changes'
}

function part(count: number, noun: string): string {
  return count === 0 ? '' : `${count} ${plural(count, noun)}`
}
