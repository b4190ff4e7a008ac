// Notebooks of the workspace: opened in place of the connection's own cells, and written back.

import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { hasContent, storedCell } from '../notebook/notebook-draft'
import { notebookName } from '../notebook/notebook-document'
import { replaceCells, showNotebook, useNotebook } from './use-notebook'
import { useSession } from '../use-session'
import { useWorkbench } from '../use-workbench'
import {
  cellsMark,
  forgetNotebookLinks,
  storeNotebookLink,
  type NotebookLink,
} from './notebook-links'
import { ask, refreshWorkspace, tellWorkspace, useWorkspace } from './use-workspace'
import { isOnSqlDatabase, reasonOf } from './workspace-queries'
import { writeInTurn } from './write-in-turn'

/** Asks first when the connection's notebook holds something. */
export async function openWorkspaceNotebook(file: string): Promise<void> {
  if (!isOnSqlDatabase()) {
    tellWorkspace('Connect to a SQL database to open a notebook.')
    return
  }
  showNotebook()
  if (hasContent(useNotebook.getState().cells)) ask({ kind: 'replaceNotebook', file })
  else await replaceByWorkspaceNotebook(file)
}

export async function replaceByWorkspaceNotebook(file: string): Promise<void> {
  const { connectionId = null } = useNotebook.getState()
  // Taken before the file is read: a later version of it must not pass for the one that is shown.
  const entry = useWorkspace.getState().snapshot?.notebooks.find((other) => other.file === file)
  try {
    const notebook = await ipc.workspace.readNotebook(file)
    if (useNotebook.getState().connectionId !== connectionId) return
    if (!notebook) {
      tellWorkspace(`The notebook ${entry?.name ?? file} could not be read.`)
      return
    }
    replaceCells(notebook.cells)
    link({
      file,
      rev: entry?.rev ?? null,
      name: notebook.name,
      connectionId,
      saved: cellsMark(notebook.cells),
    })
    useWorkbench.getState().setOverlay('notebook')
  } catch (error) {
    tellWorkspace(`Could not open the notebook: ${errorText(error)}`)
  }
}

/** Writes the cells to the file they came from or were last saved to, or else to a new one. */
export async function saveNotebookToWorkspace(): Promise<void> {
  const { connectionId } = useNotebook.getState()
  const { notebookLink } = useWorkspace.getState()
  const save = () => writeInTurn(() => writeNotebook(false))
  if (!notebookLink || notebookLink.connectionId === connectionId) return save()
  const { name } = notebookLink
  ask({ kind: 'overwrite', name, reason: 'otherConnection', overwrite: save })
}

async function writeNotebook(overwrite: boolean): Promise<void> {
  const { connectionId = null, cells } = useNotebook.getState()
  const { notebookLink } = useWorkspace.getState()
  const name = notebookLink?.name ?? notebookName(cells, useSession.getState().activeConfig?.name)
  const written = await ipc.workspace.writeNotebook(
    { name, cells: cells.map(storedCell) },
    notebookLink?.file ?? null,
    notebookLink?.rev ?? null,
    overwrite,
  )
  if (!written.ok) {
    const replace = () => writeInTurn(() => writeNotebook(true))
    return ask({ kind: 'overwrite', name, reason: reasonOf(written), overwrite: replace })
  }
  const { path, file = path, rev } = written
  link({ file, rev, name, connectionId, saved: cellsMark(cells) })
  void refreshWorkspace()
}

/**
 * Forgets the file once the notebook is emptied, or when nothing is left of it: what is typed after that is about
 * something else, and not meant for the file.
 */
useNotebook.subscribe(({ connectionId, cells }, before) => {
  const isAnother = connectionId !== before.connectionId
  if (connectionId === undefined || cells.length > 0) return
  if (!isAnother && before.cells.length === 0) return
  forgetNotebookLinks(connectionId)
  const { notebookLink } = useWorkspace.getState()
  if (notebookLink?.connectionId === connectionId) useWorkspace.setState({ notebookLink: null })
})

function link(notebookLink: NotebookLink): void {
  const { snapshot } = useWorkspace.getState()
  if (snapshot) storeNotebookLink(snapshot.id, notebookLink)
  useWorkspace.setState({ notebookLink })
}
