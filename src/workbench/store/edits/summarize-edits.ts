// What a commit would change, in a few words: "2 updates, 1 insert".

import { editKind, rowIdOf, type PendingEdit } from './pending-edit'

export function summarizeEdits(edits: readonly PendingEdit[]): string {
  const ofKind = (kind: string) => edits.filter((edit) => editKind(edit) === kind)
  const parts = [
    counted(new Set(ofKind('update').map(rowIdOf)).size, 'update'),
    counted(ofKind('insert').length, 'insert'),
    counted(ofKind('delete').length, 'delete'),
  ]
  return parts.filter((part) => part !== '').join(', ') || 'no changes'
}

function counted(count: number, noun: string): string {
  return count === 0 ? '' : `${count} ${noun}${count === 1 ? '' : 's'}`
}
