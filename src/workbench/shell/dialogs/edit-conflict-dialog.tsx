// Asks what to do with edited rows that have changed on the server since they were loaded, and shows the old
// and the new values. A choice sends nothing; the next commit does.

import { redactRowValues } from '../../../shared/redaction/redact-row-values'
import { changeInView } from '../../grid/change-in-view'
import { useColumnMasking, type ShownValue } from '../../store/presentation/use-column-masking'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { NullText } from '../../ui/null-text'
import { canKeepMine, rowLabel } from '../../store/edits/edit-conflicts'
import type { ConflictColumn, EditConflictItem } from '../../store/session/pending-edit'

const SHOWN_ITEMS = 100 // the others move up as these are decided
/**
 * The final cut for one cell, made by `shown`. `changesInView` passes twice as much, 400, to
 * `changeInView`.
 */
const SHOWN_CHARS = 200

/**
 * Shows the undecided rows of the session's conflicts. The list and `editConflictsOpen` are
 * separate, so the list can exist while the dialog is closed. The rows write their decisions to
 * the session, and the dialog follows it without any state of its own.
 */
export function EditConflictDialog() {
  const items = useSession((session) => session.editConflicts?.items)
  const othersSaved = useSession((session) => session.editConflicts?.othersSaved)
  // Masking goes by the tab the conflicts belong to, not by the active tab.
  const masked = useColumnMasking(useSession((session) => session.editConflicts?.tabId))
  const isWanted = useSession((session) => session.editConflictsOpen)
  const close = useSession((session) => session.closeEditConflicts)
  // Covers a missing list and an empty one. It stands after the hooks, which must run on each
  // render.
  if (!items?.length) return null
  return (
    <Dialog open={isWanted} onOpenChange={close}>
      <DialogContent className="flex max-w-180 flex-col gap-4 overflow-hidden">
        <DialogHeader>
          <DialogTitle>{heading(items)}</DialogTitle>
          <DialogDescription>
            {isInDoubt(items)
              ? 'The last commit was interrupted. Look into the table, then drop what is there already and keep what is missing.'
              : `${othersSaved ? 'The other changes are saved, since this table saves each change at once. These are still staged.' : 'Nothing was saved. Your changes are still staged.'} ${instruction(items)}`}
          </DialogDescription>
        </DialogHeader>
        <div className="-mx-5 min-h-0 overflow-y-auto border-y border-line">
          {items.slice(0, SHOWN_ITEMS).map((item) => (
            <ConflictRow key={item.id} item={item} masked={masked} />
          ))}
          {items.length > SHOWN_ITEMS && (
            <p className="px-5 py-3 text-12 text-fg-2">
              {(items.length - SHOWN_ITEMS).toLocaleString()} more follow as you decide about these.
            </p>
          )}
        </div>
        <DialogFooter>
          <Button type="button" onClick={close}>
            Cancel
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * A special heading needs all rows to be of one kind: one `kept` and one `changed` row fall
 * through to the general wording. `every` also holds for an empty list, so the dialog checks for
 * items before it calls this.
 */
function heading(items: readonly EditConflictItem[]): string {
  const isOne = items.length === 1
  if (isInDoubt(items)) {
    return isOne ? 'A new row may already be saved' : 'New rows may already be saved'
  }
  if (isKeptByServer(items)) {
    return isOne ? 'The server kept a row as it was' : 'The server kept rows as they were'
  }
  if (isDuplicate(items)) {
    return isOne ? 'The key of a new row is taken' : 'The keys of new rows are taken'
  }
  return isOne ? 'A row changed while you were editing' : 'Rows changed while you were editing'
}

/** Whether all rows that are left come from an interrupted commit, which may have saved them. */
function isInDoubt(items: readonly EditConflictItem[]): boolean {
  return items.every(({ kind }) => kind === 'maybe-saved')
}

function isKeptByServer(items: readonly EditConflictItem[]): boolean {
  return items.every(({ kind }) => kind === 'kept')
}

/**
 * Like the two checks above, this sees only the rows still in the list, so the heading can change
 * on the way: with one `kept` and one `duplicate` row it is general at first, and speaks of the
 * taken key once the `kept` row has left.
 */
function isDuplicate(items: readonly EditConflictItem[]): boolean {
  return items.every(({ kind }) => kind === 'duplicate')
}

/**
 * Interrupted commits have their own text in the dialog and don't get here. A mixed list gets the
 * general advice at the end.
 */
function instruction(items: readonly EditConflictItem[]): string {
  if (isDuplicate(items)) return 'Cancel and type another value in the grid, or drop the row.'
  return isKeptByServer(items)
    ? 'Drop what the server does not take, then commit the rest.'
    : 'For each row, keep your change on top of the new values, or take what is on the server and drop your change.'
}

interface ConflictRowProps {
  item: EditConflictItem
  masked: ShownValue // hides loaded values; what the user typed is shown as it is, like in the grid
}

/**
 * One conflict with its reason, its values and the choices. Giving up the change is offered for
 * each kind, keeping it only where `canKeepMine` agrees. The row holds no state: both buttons hand
 * the item's id to the session.
 */
function ConflictRow({ item, masked }: ConflictRowProps) {
  const resolve = useSession((session) => session.resolveEditConflict)
  const { id, kind, columns, message } = item
  const title = headline(item, masked)
  // The row counts as changed, but no listed column does. An empty `columns` leads here too, since
  // `some` is then false.
  const looksTheSame = kind === 'changed' && !columns.some((column) => column.changedByOther)
  // Affects the label alone. The choice sent is `theirs` either way, so for a `duplicate` row
  // “Drop my change” does the same call as “Take theirs”.
  const takesTheirs = kind === 'changed' || kind === 'unknown'
  return (
    <section
      aria-label={title}
      className="flex flex-col gap-2 border-b border-line-soft px-5 py-3 last:border-b-0"
    >
      <h3 className="text-13 font-semibold wrap-anywhere">{title}</h3>
      {message && <p className="text-12 wrap-anywhere text-fg-2">{redactRowValues(message)}</p>}
      {columns.length > 0 && <Values item={item} masked={masked} />}
      {looksTheSame && (
        <p className="text-12 text-fg-2">
          The values look the same as before. Something Ketrel cannot show (or a different spelling
          of the same value) changed. Keeping yours stops comparing this row.
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button type="button" data-runs="" onClick={() => resolve(id, 'theirs')}>
          {takesTheirs ? 'Take theirs' : 'Drop my change'}
        </Button>
        {canKeepMine(item) && (
          <Button
            type="button"
            variant={kind === 'changed' ? 'primary' : 'secondary'}
            data-runs=""
            onClick={() => resolve(id, 'mine')}
          >
            Keep mine
          </Button>
        )}
      </div>
    </section>
  )
}

/**
 * The third column is filled only for `changed` rows; for other kinds it shows a dash whatever
 * `theirs` holds. A delete has no typed value, so the last column says it in words, where a dash
 * would look like no change.
 */
function Values({ item: { kind, op, columns }, masked }: ConflictRowProps) {
  return (
    <table className="w-full table-fixed border-separate border-spacing-0 text-left">
      <thead className="text-12 text-fg-2">
        <tr>
          {['Column', 'Original', 'Theirs (now)', 'Yours'].map((label) => (
            <th key={label} scope="col" className="border-b border-line-soft py-1 pr-3 font-medium">
              {label}
            </th>
          ))}
        </tr>
      </thead>
      <tbody className="align-top font-mono text-13">
        {columns.map((column) => {
          const { original, theirs, mine } = changesInView(column, masked)
          return (
            <tr key={column.column}>
              <th scope="row" className={cn(cell, 'font-normal text-fg-2')}>
                {column.column}
              </th>
              <td className={cell}>{shown(original)}</td>
              <td className={cn(cell, column.changedByOther && 'font-semibold text-warning-text')}>
                {shown(kind === 'changed' ? theirs : undefined)}
              </td>
              <td className={cell}>
                {mine === undefined && op === 'delete' ? (
                  <span className="font-sans">delete row</span>
                ) : (
                  shown(mine)
                )}
              </td>
            </tr>
          )
        })}
      </tbody>
    </table>
  )
}

/**
 * Keeps spaces and line breaks, which may be the whole difference between two values, and lets
 * long words break inside the fixed columns.
 */
const cell = 'py-1 pr-3 whitespace-pre-wrap wrap-anywhere select-text'

/** The values of a column. Long ones begin shortly before they differ, the original where the others' change does. */
function changesInView(
  { column, original, theirs, mine, isCopied, changedByOther }: ConflictColumn,
  masked: ShownValue,
) {
  // Masked before the comparison, so the parts cut out below come from what may be shown.
  const loaded = masked(column, original)
  // A value marked `isCopied` is masked like a loaded one, or a copy would reveal what its column
  // hides.
  const typed = isCopied ? masked(column, mine) : mine
  const [beforeMine, shownMine] = changeInView(loaded, typed, 2 * SHOWN_CHARS)
  // Where nobody else changed the column, the original stands in for theirs, and both come from
  // the comparison with the typed value.
  const [beforeTheirs, shownTheirs] = changedByOther
    ? changeInView(loaded, masked(column, theirs), 2 * SHOWN_CHARS)
    : [beforeMine, beforeMine]
  // `mine` was cut in a comparison of its own, so for a long value it may begin at another place
  // than the other two.
  return { original: beforeTheirs, theirs: shownTheirs, mine: shownMine }
}

/**
 * Keeps three cases apart: undefined gives a dash, null the mark for NULL, and an empty string
 * stays empty. A text of 200 characters is shown whole; one of 201 loses its last and ends in an
 * ellipsis.
 */
function shown(text: string | null | undefined) {
  if (text === undefined) return '—'
  if (text === null) return <NullText />
  return text.length > SHOWN_CHARS ? `${text.slice(0, SHOWN_CHARS)}…` : text
}

/**
 * Existing rows are named by table and key, with the key passed through the masking. For
 * `maybe-saved` and `duplicate` the table alone is named, as these are new rows. The switch has no
 * default, so with strict null checks a new kind without a case fails to compile.
 */
function headline(item: EditConflictItem, masked: ShownValue): string {
  const { kind, schema, table, pkValues, isRestored } = item
  const name = `${schema}.${table}`
  const row = `${name} · ${rowLabel(pkValues, masked)}`
  switch (kind) {
    case 'changed':
      return `${row} was changed by someone else`
    case 'gone':
      return `${row} no longer exists`
    case 'kept':
      return `${row} stayed as it was: a trigger, a rule or a row-level policy of the server keeps it so`
    case 'maybe-saved': {
      // Only the cause differs for a restored item; the advice to check the table stays the same.
      const cause = isRestored
        ? 'Ketrel stopped while it was being committed'
        : 'its commit was interrupted'
      return `A new row in ${name} may already be saved: ${cause}. Check the table before adding it again`
    }
    case 'duplicate':
      return `A new row in ${name} uses a key that already exists`
    case 'unknown':
      return `${row} could not be compared (the current row could not be read)`
  }
}
