/*
 * Shows one bar at a time below the rows of a grid, picked by a chain of early returns: an error
 * about a change, then a failed commit, then the lock notice, then a note, and last the warning
 * about a table that saves at once. The message comes from the grid message store, the failure and
 * its conflict review from the session store, both filtered by the id of this tab. The buttons act
 * on those stores directly, so a bar disappears because its state changed, not because it was
 * closed. Most of them then hand the focus back to the grid.
 */
import { useEffect } from 'react'
import { flushSync } from 'react-dom'
import { withoutNothingSaved } from '../../../shared/errors/may-have-committed'
import { useShownError } from '../../store/presentation/use-shown-error'
import {
  isChangedCell,
  isNewRow,
  type EditConflictReview,
  type PendingEditsError,
} from '../../store/session/pending-edit'
import { runCommand } from '../../commands/run-command'
import { ReconnectButton, useMayReachAnother } from '../../connections/reconnect-button'
import { discardColumns } from './discard-edits'
import { editsOf, errorsElsewhere } from '../../store/edits/edits-by-tab'
import { findTable } from '../../store/tables/table-key'
import type { GridModel } from '../grid-model'
import type { GridCell } from '../selection-range'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Notice, type NoticeProps } from '../../ui/notice'
import { kbd } from '../../ui/shortcut'
import { clearGridMessage, useGridMessage } from './grid-messages'
import { canUndo, undoBulkEdit } from './undo-bulk-edit'

/**
 * Applies to every message that is not an error, so the lock notice disappears after this time
 * too.
 */
const NOTE_MS = 10_000

/**
 * Shows why a change was refused, why a commit failed, or what a change did. It stands below the rows, so that
 * none moves under the pointer.
 */
export function EditBars({ grid }: { grid: GridModel }) {
  const { tab } = grid
  const message = useGridMessage(({ message }) => (message?.tabId === tab.id ? message : null))
  // A failure counts only while the tab still has staged edits. Once the last one is gone the bar
  // goes as well, even if the error is still in the map.
  const failure = useSession(({ pendingEditsErrors, pendingEditsByTab }) =>
    editsOf(pendingEditsByTab, tab.id).length > 0 ? pendingEditsErrors.get(tab.id) : undefined,
  )
  const review = useSession(({ editConflicts }) =>
    editConflicts?.tabId === tab.id ? editConflicts : null,
  )
  // The comparison with true turns a table that is not found into false, so no warning appears
  // before the schema knows the table.
  const savesAtOnce = useSession(
    ({ schema, pendingEditsByTab }) =>
      editsOf(pendingEditsByTab, tab.id).length > 0 &&
      findTable(schema, tab.tableSchema ?? '', tab.tableName ?? '')?.savesAtOnce === true,
  )
  const mayReachAnother = useMayReachAnother(failure?.code)
  const isNote = message !== null && message.kind !== 'error'
  const isLocked = useSession(({ editMode }) => !editMode)
  const offersUndo = useSession((session) => canUndo(session, message))
  const shown = useShownError()
  // The message is a dependency so that each new one gets the full time. With a note at 0 s and
  // another at 8 s, the cleanup cancels the first timer and the second note stays until 18 s;
  // without it, the first timer would remove the second note at 10 s.
  useEffect(() => {
    if (!isNote) return
    const timer = setTimeout(() => clearGridMessage(), NOTE_MS)
    return () => clearTimeout(timer)
  }, [isNote, message])

  function unlock() {
    runCommand('toggleEditMode')
    clearGridMessage()
    grid.refocus()
  }

  function undoAndReturn() {
    undoBulkEdit(tab.id)
    grid.refocus()
  }

  // An error about a change covers a failed commit. Dismissing it clears only the message, and the
  // failure then shows again.
  if (message?.kind === 'error') {
    return (
      <Bar tone="danger" onDismiss={() => clearGridMessage()}>
        {shown(message.text)}
      </Bar>
    )
  }
  // The action goes from the most specific remedy to the most general: a review of conflicts,
  // discarding columns that are gone, reconnecting, and finally a jump to the failed cell. Without
  // failed edit ids the last case renders no button.
  if (failure) {
    return (
      <Bar
        tone="danger"
        onDismiss={() =>
          useSession.setState(({ pendingEditsErrors }) => ({
            pendingEditsErrors: errorsElsewhere(pendingEditsErrors, tab.id),
          }))
        }
        action={
          review ? (
            <Button
              type="button"
              size="xs"
              onClick={() => useSession.getState().openEditConflicts()}
            >
              Review
            </Button>
          ) : failure.goneColumns ? (
            <Button
              type="button"
              size="xs"
              onClick={() => {
                // The assertion is needed because the check of `goneColumns` does not carry over
                // into this callback. `discardColumns` also updates the errors as dismissing does,
                // so nothing has to be cleared here.
                discardColumns(failure.goneColumns!, tab.id)
                grid.refocus()
              }}
            >
              Discard
            </Button>
          ) : mayReachAnother ? (
            <ReconnectButton size="xs" />
          ) : (
            failure.editIds.length > 0 && (
              <Button
                type="button"
                size="xs"
                onClick={() => {
                  // Looked up at the press, from the edits staged by then. If no row of the grid
                  // matches, the press does nothing.
                  const cell = firstFailedCell(grid, failure.editIds)
                  if (!cell) return
                  // Without `flushSync`, React could batch both selections into one render, and
                  // selecting the same cell again would change nothing.
                  flushSync(() => grid.select(null)) // or a cell that is selected already stays out of sight
                  useSession.getState().setSelectedCell(cell)
                  grid.refocus()
                }}
              >
                Show cell
              </Button>
            )
          )
        }
      >
        <strong className="text-danger-text">{headline(failure, review)}</strong>{' '}
        {shown(withoutNothingSaved(failure.message))}
      </Bar>
    )
  }
  if (message?.kind === 'locked') {
    return (
      isLocked && (
        <Bar
          onDismiss={() => clearGridMessage()}
          action={
            <Button type="button" size="xs" onClick={unlock}>
              Unlock
            </Button>
          }
        >
          {message.text}
        </Bar>
      )
    )
  }
  if (message) {
    const undo = offersUndo && (
      <Button type="button" size="xs" title={`Undo (${kbd('Z')})`} onClick={undoAndReturn}>
        Undo
      </Button>
    )
    return (
      <Bar onDismiss={() => clearGridMessage()} action={undo}>
        {message.text}
      </Bar>
    )
  }
  return (
    savesAtOnce && (
      <Bar tone="warning">
        <strong>This table saves each change at once.</strong> It has no transactions: when a change
        is refused, those before it stay saved, and a rollback brings nothing back.
      </Bar>
    )
  )
}

function Bar(notice: NoticeProps) {
  return (
    <div data-grid-bar className="order-last shrink-0 border-t border-line bg-background p-1.5">
      <Notice {...notice} />
    </div>
  )
}

/**
 * A review outranks the outcome: with conflicts, none of them 'maybe-saved' and no others saved,
 * the headline says that nothing was saved even if the outcome is 'unknown'.
 */
function headline({ outcome }: PendingEditsError, review: EditConflictReview | null): string {
  if (review?.items.some(({ kind }) => kind === 'maybe-saved')) return 'Commit held back.'
  if (review?.othersSaved) return 'Not all changes are saved.'
  if (review || outcome === 'nothing-saved') return 'Commit failed — nothing was saved.'
  return outcome === 'unknown' ? 'Outcome unknown.' : 'Commit failed.'
}

/**
 * Finds the topmost row, in the order shown, that holds a failed edit, then a column in it. New
 * rows are matched by the id of their insert, loaded rows by their key.
 */
function firstFailedCell(
  { rows, columns, tab, result }: GridModel,
  failedIds: readonly string[],
): GridCell | undefined {
  const edits = editsOf(useSession.getState().pendingEditsByTab, tab.id)
  const failed = edits.filter(({ id }) => failedIds.includes(id))
  const rowKeys = new Set(failed.flatMap((edit) => (isNewRow(edit) ? [] : [edit.rowKey])))
  const row = rows.findIndex(({ insert, rowKey }) =>
    insert ? failedIds.includes(insert.id) : rowKey !== null && rowKeys.has(rowKey),
  )
  if (row < 0) return undefined
  const cell = failed.filter(isChangedCell).find(({ rowKey }) => rowKey === rows[row]?.rowKey)
  // The index counts in `result.columns`, as `originalIndex` does, and not in the order shown. A
  // failed edit without a changed column, or with one that the result lacks, gives -1 and falls
  // back to the first column shown.
  const col = result.columns.findIndex(({ name }) => name === cell?.column)
  return { row, col: col >= 0 ? col : (columns[0]?.originalIndex ?? 0) }
}
