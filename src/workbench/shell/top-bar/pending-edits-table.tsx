import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { changeInView } from '../../grid/change-in-view'
import { isCopiedValue, type PendingEdit } from '../../store/session/pending-edit'
import { useColumnMasking, type ShownValue } from '../../store/presentation/use-column-masking'
import { useSession } from '../../store/use-session'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'

const MOST_CHARS = 40
const MOST_ROWS = 200 // a paste can stage thousands

/** The staged edits of a tab one by one, each with a way to drop it. */
export function PendingEditsTable({ edits }: { edits: readonly PendingEdit[] }) {
  const failedIds = useSession(
    (session) => session.pendingEditsErrors.get(session.activeTabId)?.editIds,
  )
  const discard = useSession((session) => session.discardPendingEdit)
  const masked = useColumnMasking(edits[0]?.tabId)
  return (
    <div className="max-h-80 overflow-auto rounded-sm border border-line">
      <table className="w-full text-left text-12">
        <thead className="sticky top-0 bg-surface text-fg-2 shadow-[0_1px_0_var(--line)]">
          <tr className="h-6.5 *:px-2 *:font-semibold">
            <th>Change</th>
            <th>Table</th>
            <th>Row</th>
            <th>Value</th>
            <th>
              <span className="sr-only">Discard</span>
            </th>
          </tr>
        </thead>
        <tbody className="font-mono select-text">
          {edits.slice(0, MOST_ROWS).map((edit) => (
            <tr
              key={edit.id}
              className={cn(
                'h-6 border-b border-line-soft *:px-2 *:py-0.5 last:border-0',
                failedIds?.includes(edit.id) && 'bg-box-danger',
              )}
            >
              <td>
                <Change edit={edit} />
              </td>
              <td>{`${edit.schema}.${edit.table}`}</td>
              <td>{edit.kind === 'insert' ? 'new' : pairs(edit.pkValues, masked)}</td>
              <td className="wrap-anywhere">{valueOf(edit, masked)}</td>
              <td className="w-8 text-right">
                <Button
                  type="button"
                  variant="ghost"
                  size="icon-xs"
                  className="-my-0.5"
                  aria-label="Discard this change"
                  title="Discard this change"
                  onClick={() => discard(edit.id)}
                >
                  <X />
                </Button>
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      {edits.length > MOST_ROWS && (
        <p className="px-2 py-1.5 text-12 text-fg-2">
          {(edits.length - MOST_ROWS).toLocaleString()} more follow as these are discarded.
        </p>
      )}
    </div>
  )
}

function Change({ edit }: { edit: PendingEdit }) {
  return (
    <>
      {edit.kind === 'update' && edit.column}
      {edit.kind === 'insert' && <span className="text-success-text">Insert</span>}
      {edit.kind === 'delete' && <span className="text-danger-text">Delete</span>}
      {edit.maybeCommitted && (
        <Badge
          className="ml-1.5 font-sans"
          title="Ketrel stopped while this was being committed. Check the data before committing it again."
        >
          may already be saved
        </Badge>
      )}
    </>
  )
}

/** What was loaded or copied is masked like in the grid, and what the user typed is not. */
function valueOf(edit: PendingEdit, masked: ShownValue): ReactNode {
  switch (edit.kind) {
    case 'delete':
      return '—'
    case 'insert':
      return (
        pairs(edit.values, (column, value) =>
          isCopiedValue(edit, column) ? masked(column, value) : value,
        ) || 'DEFAULT VALUES'
      )
    case 'update': {
      const loaded = masked(edit.column, edit.oldValue)
      const [old, now] = changeInView(loaded, edit.newValue, 2 * MOST_CHARS)
      return (
        <>
          <del className="text-fg-2">{shortText(old)}</del> {shortText(now)}
        </>
      )
    }
  }
}

function pairs(
  values: Readonly<Record<string, string | null>>,
  shown: ShownValue = (_, value) => value,
): string {
  return Object.entries(values)
    .map(([column, value]) => `${column}=${shortText(shown(column, value))}`)
    .join(', ')
}

function shortText(text: string | null): string {
  if (text === null) return 'NULL'
  if (text === '') return "''" // as in the grid
  return text.length > MOST_CHARS ? `${text.slice(0, MOST_CHARS)}…` : text
}
