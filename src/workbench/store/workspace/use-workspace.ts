// The team workspace that the application has open, as the page knows it, and what it is asking the user.
// The files themselves are read and written by the application alone.

import { create } from 'zustand'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { errorText } from '../../../shared/errors/error-text'
import type {
  RecentWorkspace,
  WorkspaceProfileView,
  WorkspaceSnapshot,
} from '../../../shared/workspace/workspace-files'
import { workspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'
import { ipc } from '../../base/ipc'
import { isFormFilledIn } from './use-connection-draft'
import { useSession } from '../use-session'
import { useUpdateToasts } from '../use-update-toasts'
import { storedNotebookLink, type NotebookLink } from './notebook-links'
import { followProfileTag } from './profile-tags'

export interface WorkspaceState {
  readonly snapshot: WorkspaceSnapshot | null
  readonly recents: readonly RecentWorkspace[] // newest first
  readonly notebookLink: NotebookLink | null
  readonly question: WorkspaceQuestion | null // one dialog at a time
}

export type WorkspaceQuestion =
  | {
      readonly kind: 'password'
      readonly profile: WorkspaceProfileView
      readonly wasRejected: boolean
    }
  | { readonly kind: 'saveQuery'; readonly tabId: string }
  | { readonly kind: 'connectionString' }
  | { readonly kind: 'replaceNotebook'; readonly file: string }
  | {
      readonly kind: 'overwrite'
      readonly name: string
      readonly reason: 'changed' | 'gone' | 'fileChanged' | 'otherConnection'
      readonly overwrite: () => Promise<void>
    }
  | {
      readonly kind: 'leaveForm'
      readonly connection: ConnectionConfig // that wants the form
      readonly leave: () => void
    }

export const useWorkspace = create<WorkspaceState>()(() => ({
  snapshot: null,
  recents: [],
  notebookLink: null,
  question: null,
}))

const { getState, setState } = useWorkspace

export async function loadWorkspace(): Promise<void> {
  try {
    const [snapshot, recents] = await Promise.all([
      ipc.workspace.current(),
      ipc.workspace.recents(),
    ])
    showSnapshot(snapshot)
    setState({ recents })
  } catch (error) {
    console.error('[ketrel] workspace load failed', error)
  }
}

/** Shows the workspace as the application describes it, with the notebook that belongs to its files. */
export function showSnapshot(snapshot: WorkspaceSnapshot | null): void {
  const former = getState().snapshot
  setState({ snapshot })
  if (snapshot?.id !== former?.id) {
    setState({ notebookLink: snapshot && storedNotebookLink(snapshot.id), question: null })
  }
  if (snapshot) void followProfileTag(snapshot)
  else if (former) void refreshRecents()
}

/** Closes a page that would hide the folder that was opened. A form that is being filled in stays. */
export function showOpened(): void {
  const { snapshot } = getState()
  const { canvasMode, setCanvasMode } = useSession.getState()
  if (!snapshot || canvasMode === 'database') return
  const { push, dismiss } = useUpdateToasts.getState()
  dismiss('workspace')
  if (!isFormFilledIn(useSession.getState())) return setCanvasMode('database')
  const id = push({
    id: 'workspace',
    tone: 'info',
    title: `The workspace ${snapshot.name} is open`,
    actions: [
      {
        label: 'Show it',
        run() {
          dismiss(id)
          useSession.getState().setCanvasMode('database')
        },
      },
    ],
  })
}

/**
 * Reads the workspace again after a change of our own. The application answers in order, so the
 * last answer is the newest.
 */
export async function refreshWorkspace(): Promise<void> {
  try {
    showSnapshot(await ipc.workspace.current())
  } catch (error) {
    console.error('[ketrel] workspace refresh failed', error)
  }
}

/** Lets the user choose a folder. */
export async function chooseWorkspace(): Promise<void> {
  try {
    const snapshot = await ipc.workspace.openDialog()
    if (!snapshot) return
    showSnapshot(snapshot)
    showOpened()
    await refreshRecents()
  } catch (error) {
    tellWorkspace(`Could not open the workspace: ${errorText(error)}`)
  }
}

export async function openRecentWorkspace(path: string): Promise<void> {
  try {
    showSnapshot(await ipc.workspace.openRecent(path))
    showOpened()
  } catch (error) {
    tellWorkspace(`Could not open the workspace: ${errorText(error)}`)
  }
  await refreshRecents()
}

export async function forgetRecentWorkspace(path: string): Promise<void> {
  try {
    setState({ recents: await ipc.workspace.forgetRecent(path) })
  } catch (error) {
    console.error('[ketrel] workspace.forgetRecent failed', error)
  }
}

export async function closeWorkspace(): Promise<void> {
  try {
    await ipc.workspace.close()
    showSnapshot(null)
  } catch (error) {
    tellWorkspace(`Could not close the workspace: ${errorText(error)}`)
  }
}

/** The ids under which the workspace's connections are opened. */
export function workspaceConnectionIds(snapshot: WorkspaceSnapshot | null): string[] {
  return snapshot?.profiles.map(({ id }) => workspaceConnectionId(snapshot.id, id)) ?? []
}

export function ask(question: WorkspaceQuestion | null): void {
  setState({ question })
}

/** Shows a message until the user closes it, or until the next one. */
export function tellWorkspace(title: string): void {
  useUpdateToasts.getState().push({ id: 'workspace', tone: 'warn', title, actions: [] })
}

async function refreshRecents(): Promise<void> {
  try {
    setState({ recents: await ipc.workspace.recents() })
  } catch (error) {
    console.error('[ketrel] workspace.recents failed', error)
  }
}
