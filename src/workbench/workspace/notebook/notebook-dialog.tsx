// Notes and SQL in one list, for the open connection.

import { Check, Copy, Download, Trash2, Users, X } from 'lucide-react'
import { useCallback, useLayoutEffect, useState } from 'react'
import { counted, plural } from '../../../shared/plural'
import { downloadFile } from '../../base/download-file'
import { useActiveConnectionLabel } from '../../store/presentation/connection-label'
import { notebookDocument } from '../../store/notebook/notebook-document'
import {
  draftId,
  hasContent,
  useUnkeptDrafts,
  type StoredCell,
} from '../../store/notebook/notebook-draft'
import {
  addCell,
  replaceCells,
  showNotebook,
  useNotebook,
  type NotebookCell,
} from '../../store/workspace/use-notebook'
import { useSession } from '../../store/use-session'
import { cellsMark } from '../../store/workspace/notebook-links'
import { useWorkspace } from '../../store/workspace/use-workspace'
import { saveNotebookToWorkspace } from '../../store/workspace/workspace-notebooks'
import { Button } from '../../ui/button'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { IconButton } from '../../ui/icon-button'
import { Notice } from '../../ui/notice'
import { useCopied } from '../../ui/use-copied'
import { AddButtons, CellView } from './cell-view'

/**
 * The parent owns the open state; the dialog only asks for a change through `onOpenChange`.
 */
export interface NotebookDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

/**
 * Shows the store's cells as a list, or two large buttons while there are none. The cells live in
 * the store, so closing the dialog loses only `newId`.
 */
export function NotebookDialog({ open, onOpenChange }: NotebookDialogProps) {
  const cells = useNotebook((notebook) => notebook.cells)
  const connectionId = useNotebook((notebook) => notebook.connectionId)
  // The set holds the drafts that could not be kept, so an id that is missing from it means all is
  // well. A notebook without a connection is looked up under null, never undefined.
  const isKept = useUnkeptDrafts(({ ids }) => !ids.has(draftId(connectionId ?? null)))
  // The cell that was added last since the dialog opened. It alone gets `isNew`, which scrolls it
  // into sight and gives its editor the focus.
  const [newId, setNewId] = useState<string>()
  // Closing forgets the new cell. Otherwise it would count as new at the next opening and take the
  // focus again.
  useLayoutEffect(() => {
    if (open) showNotebook()
    else setNewId(undefined)
  }, [open])

  // `addCell` returns the id of the cell it made, which marks that cell as new. The footer of a
  // cell passes its own id as `belowId`; the buttons under the list and those of the empty state
  // pass none. The callback must keep its identity, or each change to one cell would draw all the
  // memoised cells again.
  const add = useCallback(
    (kind: StoredCell['kind'], belowId?: string) => setNewId(addCell(kind, belowId)),
    [],
  )

  // Cells are keyed by id and numbered by position. A cell that moves from second to first is then
  // called "Cell 1" but remains the same component, with its state intact.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        hideClose
        isChanged={false} // its cells are kept
        className="flex h-[calc(100%-48px)] max-w-280 flex-col gap-0 overflow-hidden p-0"
      >
        <Header cells={cells} onClose={() => onOpenChange(false)} />
        {!isKept && (
          <Notice tone="danger" className="rounded-none">
            <strong>This notebook is not being saved.</strong> There is no room left for it. Copy or
            download it before you close Ketrel.
          </Notice>
        )}
        <div className="flex min-h-0 flex-1 flex-col overflow-y-auto bg-background">
          {cells.length === 0 ? (
            <EmptyState
              title="Start a notebook"
              hint="Add a Markdown note or a SQL cell to begin."
              action={
                <div className="flex gap-2">
                  <Button type="button" size="lg" onClick={() => add('md')}>
                    Markdown
                  </Button>
                  <Button type="button" size="lg" onClick={() => add('sql')}>
                    SQL
                  </Button>
                </div>
              }
            />
          ) : (
            <div className="mx-auto w-full max-w-240 px-6 pt-3 pb-10">
              {cells.map((cell, index) => (
                <CellView
                  key={cell.id}
                  cell={cell}
                  number={index + 1}
                  isLast={index === cells.length - 1}
                  isNew={cell.id === newId}
                  onAdd={add}
                />
              ))}
              <div className="mt-4 flex justify-center gap-1">
                <AddButtons onAdd={add} />
              </div>
            </div>
          )}
        </div>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Holds the actions on the notebook as a whole. Clearing takes two steps: the button only sets
 * `isClearing`, and the cells are replaced by an empty list once the dialog is confirmed.
 */
function Header({ cells, onClose }: { cells: readonly NotebookCell[]; onClose: () => void }) {
  const connectionName = useSession((session) => session.activeConfig?.name)
  // A null snapshot means that no workspace is open, and the button that saves to it is then left
  // out.
  const hasWorkspace = useWorkspace((workspace) => workspace.snapshot !== null)
  const [isClearing, setClearing] = useState(false)
  // A function, so that the document is put together at the click and not at each render, which
  // would happen at each key typed in a cell. It also takes the time of that click. Copying and
  // downloading share it and so give the same form of text.
  const text = () => notebookDocument(cells, connectionName, new Date())
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(text()))
  // Cells may exist and still hold nothing. Copy, Save, Workspace and Clear are all disabled then,
  // while closing remains possible.
  const isBlank = !hasContent(cells)
  return (
    <header className="flex h-12 shrink-0 items-center gap-1 border-b border-line pr-3 pl-5">
      <div className="flex min-w-0 flex-1 items-baseline gap-2">
        <DialogTitle>Notebook</DialogTitle>
        <span className="truncate text-12 text-fg-2">
          {useActiveConnectionLabel() ?? 'No connection'} · {counted(cells.length, 'cell')}
          <WorkspaceFile cells={cells} />
        </span>
      </div>
      <DialogDescription className="sr-only">
        Markdown and SQL cells run against the active connection. Drafts are saved per connection.
      </DialogDescription>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        disabled={isBlank}
        title="Copy as Markdown"
        onClick={copy}
      >
        {isCopied ? <Check /> : <Copy />} Copy
      </Button>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        disabled={isBlank}
        title="Download .ketrel.md"
        onClick={() =>
          downloadFile(
            new Blob([text()], { type: 'text/markdown' }),
            `notebook-${Date.now()}.ketrel.md`,
          )
        }
      >
        <Download /> Save
      </Button>
      {hasWorkspace && (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={isBlank}
          title="Save to the open team workspace (.ketrel/notebooks)"
          onClick={() => void saveNotebookToWorkspace()}
        >
          <Users /> Workspace
        </Button>
      )}
      <Button
        type="button"
        variant="ghost"
        size="sm"
        disabled={isBlank}
        title="Clear all cells"
        onClick={() => setClearing(true)}
      >
        <Trash2 /> Clear
      </Button>
      <IconButton label="Close notebook" variant="plain" onClick={onClose}>
        <X />
      </IconButton>
      <ConfirmDialog
        open={isClearing}
        onOpenChange={setClearing}
        title={`Clear ${cells.length} ${plural(cells.length, 'cell')}?`}
        description="This removes every cell from the notebook for this connection. It cannot be undone."
        confirmLabel="Clear notebook"
        onConfirm={() => replaceCells([])}
      />
    </header>
  )
}

/** Which file of the workspace the notebook belongs to, and whether the team has what is shown. */
function WorkspaceFile({ cells }: { cells: readonly NotebookCell[] }) {
  // Returns plain text, not an element, so that it runs on in the header's line and is truncated
  // with it.
  const link = useWorkspace((workspace) => workspace.notebookLink)
  const connectionId = useNotebook((notebook) => notebook.connectionId)
  // The link remembers the connection it was made for. Without this test, the file's name would
  // also stand beside the cells of another connection's notebook.
  if (!link || link.connectionId !== connectionId) return null
  // Compares the mark stored in the link with one made from the cells as they are now. For a file
  // named `sales` whose marks differ, the line reads " · sales in the workspace, edited". If the
  // cells come back to the same mark, ", edited" goes away again.
  const isSaved = link.saved === cellsMark(cells)
  return ` · ${link.name} in the workspace${isSaved ? '' : ', edited'}`
}
