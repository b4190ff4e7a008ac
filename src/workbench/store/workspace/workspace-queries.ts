// Query files of the workspace: opened in tabs, and written back. A write names the version that the tab was made
// from, so that what a teammate changed meanwhile is never replaced without a question. A tab without changes of its
// own follows its file.

import { engineCaps } from '../../../shared/engines/engine-caps'
import { errorText } from '../../../shared/errors/error-text'
import { parseWorkspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'
import type { SavedVariableValue, VariableValues } from '../../../shared/settings/variable-values'
import type {
  WorkspaceQuery,
  WorkspaceWriteResult,
} from '../../../shared/workspace/workspace-files'
import { watchHand } from '../../base/hand-rests'
import { ipc } from '../../base/ipc'
import { showsSession } from '../slices/connection-slice'
import { patchTabById } from '../tabs/patch-tab'
import type { TabPatch, WorkbenchTab, WorkspaceFile } from '../session/workbench-tab'
import { useSession } from '../use-session'
import { listVariables } from '../variables/find-variables'
import { pruneVariableValues } from '../variables/variable-value'
import {
  ask,
  openRecentWorkspace,
  refreshWorkspace,
  tellWorkspace,
  useWorkspace,
} from './use-workspace'
import { writeInTurn } from './write-in-turn'

const { getState } = useWorkspace

/** The text comes from the file, which may be newer than what the sidebar lists. */
export async function openWorkspaceQuery(path: string): Promise<void> {
  if (!isOnSqlDatabase()) {
    tellWorkspace('Connect to a SQL database to open a query.')
    return
  }
  const place = placeOfTabs()
  const handRests = watchHand()
  let query: WorkspaceQuery | null
  try {
    query = await ipc.workspace.readQuery(path)
  } catch (error) {
    tellWorkspace(`Could not open the query: ${errorText(error)}`)
    return
  }
  if (placeOfTabs() !== place) return
  if (!query) {
    tellWorkspace(`The query ${path} could not be read.`)
    return
  }
  const { name, sql, variables } = query
  const options = { title: name, clean: true, behind: !handRests() }
  const tabId = useSession.getState().openSqlInNewTab(sql, options)
  if (Object.keys(variables).length > 0) {
    patchTabById(useSession.setState, tabId, { queryVars: variables })
  }
  link(tabId, query)
}

/** Identifies the open workspace and connection: a tab opened for one does not belong to the next. */
function placeOfTabs(): string {
  const connectionId = isOnSqlDatabase() ? useSession.getState().activeConfig?.id : undefined
  return JSON.stringify([getState().snapshot?.id, connectionId])
}

/** Whether the window shows a SQL database. Elsewhere there is no editor that could show SQL. */
export function isOnSqlDatabase(): boolean {
  const session = useSession.getState()
  return showsSession(session) && engineCaps(session.activeConfig?.engine).sql
}

export interface NewQueryFile {
  readonly name: string
  readonly folder: string
  readonly description?: string
}

export async function saveTabToWorkspace(tabId: string, file: NewQueryFile): Promise<void> {
  const tab = sqlTab(tabId)
  const { snapshot } = getState()
  if (!tab || !snapshot) return
  const open = parseWorkspaceConnectionId(useSession.getState().activeConfig?.id ?? '')
  const connection = open?.workspaceId === snapshot.id ? open.profileId : undefined
  await writeInTurn(async () => {
    const written = await ipc.workspace.writeQuery({
      ...file,
      ...(connection !== undefined && { connection }),
      ...contentOf(tab),
      baseRev: null,
    })
    if (written.ok) noteSaved(tab, { ...file, connection, ...written })
    else tellWorkspace('The file changed on disk while saving. Nothing was written.')
  })
}

/** Whether the tab belongs to a file of a workspace. Then the save is done, has failed, or asks. */
export async function saveLinkedTab(tabId: string): Promise<boolean> {
  const tab = sqlTab(tabId)
  if (!tab?.workspaceFile) return false
  const { workspaceId, root } = tab.workspaceFile
  if (!getState().snapshot) await openRecentWorkspace(root) // as after a restart
  const { snapshot } = getState()
  if (snapshot?.id === workspaceId) await writeInTurn(() => writeLinkedTab(tabId, false))
  else if (snapshot)
    tellWorkspace(`${tab.title} was not saved. It belongs to the workspace ${root}.`)
  return true
}

async function writeLinkedTab(tabId: string, overwrite: boolean): Promise<void> {
  const { snapshot } = getState()
  const tab = sqlTab(tabId)
  const file = tab?.workspaceFile
  if (!tab || !file || file.workspaceId !== snapshot?.id) return
  // A file that is gone is written again as the tab knew it.
  const query = snapshot.queries.find(({ path }) => path === file.path)
  const name = query?.name ?? tab.title
  const { description, connection } = query ?? file
  const written = await ipc.workspace.writeQuery({
    path: file.path,
    name,
    ...(description !== undefined && { description }),
    ...(connection !== undefined && { connection }),
    ...contentOf(tab),
    baseRev: file.rev,
    overwrite,
  })
  if (written.ok) return noteSaved(tab, { description, connection, ...written })
  const replace = () => writeInTurn(() => writeLinkedTab(tabId, true))
  ask({ kind: 'overwrite', name, reason: reasonOf(written), overwrite: replace })
}

export function reasonOf({ currentRev }: Extract<WorkspaceWriteResult, { ok: false }>) {
  return currentRev === null ? 'gone' : 'changed'
}

/** Shows the newest text of each file whose tab holds no changes of its own. */
async function followFiles(): Promise<void> {
  const { snapshot } = getState()
  if (!snapshot) return
  const revisions = new Map(snapshot.queries.map(({ path, rev }) => [path, rev]))
  for (const { id, workspaceFile: file } of useSession.getState().tabs) {
    const rev = file?.workspaceId === snapshot.id ? revisions.get(file.path) : undefined
    if (!file || rev === undefined || rev === file.rev) continue
    const isUnchanged = () => {
      const tab = sqlTab(id)
      return tab?.sql === tab?.cleanSql && tab?.workspaceFile?.rev === file.rev
    }
    const query = isUnchanged() && (await ipc.workspace.readQuery(file.path).catch(() => null))
    if (!query || !isUnchanged() || getState().snapshot?.id !== snapshot.id) continue
    const { sql, variables } = query
    patchTabById(useSession.setState, id, { sql, cleanSql: sql, ...valuesFrom(variables, id) })
    link(id, query)
  }
}

/** The file's new values, but for those that the user has typed. One that changes is shown before the next run. */
function valuesFrom(variables: VariableValues, tabId: string): TabPatch {
  const { queryVars = {}, typedVars = [] } = sqlTab(tabId) ?? {}
  const isOther = ([name, { mode, value }]: [string, SavedVariableValue]) =>
    !typedVars.includes(name) && (queryVars[name]?.mode !== mode || queryVars[name].value !== value)
  const changed = Object.entries(variables).filter(isOther)
  if (changed.length === 0) return {}
  return { queryVars: { ...queryVars, ...Object.fromEntries(changed) }, varsReviewed: false }
}

useWorkspace.subscribe(({ snapshot }, before) => {
  if (snapshot !== before.snapshot) void followFiles()
})
useSession.subscribe(({ tabsConnectionId }, before) => {
  if (tabsConnectionId !== before.tabsConnectionId) void followFiles() // these tabs come from storage
})

export async function deleteWorkspaceQuery(path: string): Promise<void> {
  try {
    await ipc.workspace.deleteQuery(path)
    await refreshWorkspace()
  } catch (error) {
    tellWorkspace(`Could not delete: ${errorText(error)}`)
  }
}

function sqlTab(tabId: string): WorkbenchTab | undefined {
  return useSession.getState().tabs.find(({ id, kind }) => id === tabId && kind === 'sql')
}

/** What the file is to hold. The values of names that are no longer in the text stay with the tab. */
function contentOf({ sql, queryVars = {} }: WorkbenchTab) {
  const names = listVariables(sql, useSession.getState().activeConfig?.engine)
  return { sql, variables: pruneVariableValues(queryVars, names) }
}

/** Marks the text that was sent as saved. The tab may have changed since. */
function noteSaved({ id, sql }: WorkbenchTab, file: LinkedFile) {
  useSession.getState().markTabClean(id, { sql })
  link(id, file)
  void refreshWorkspace()
}

type LinkedFile = Omit<WorkspaceFile, 'workspaceId' | 'root'>

function link(tabId: string, { path, rev, description, connection }: LinkedFile): void {
  const { snapshot } = getState()
  if (!snapshot) return
  const { id: workspaceId, root } = snapshot
  const workspaceFile = { workspaceId, root, path, rev, description, connection }
  patchTabById(useSession.setState, tabId, { workspaceFile })
}

/** Forgets the file of a tab that is kept elsewhere from now on. */
export function unlinkTab(tabId: string): void {
  if (sqlTab(tabId)?.workspaceFile) {
    patchTabById(useSession.setState, tabId, { workspaceFile: undefined })
  }
}
