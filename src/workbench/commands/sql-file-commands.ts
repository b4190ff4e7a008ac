// Saving the active editor to a file, and opening a file in an editor.

import { fileNameForTitle, pickSqlFile, rememberFileHandle, saveSqlFile } from '../files/sql-files'
import { activeTab } from '../store/patch-tab'
import { useSession } from '../store/use-session'

/** Does nothing unless an editor is active. The tab stays modified when nothing was written. */
export async function saveActiveSqlTab(saveAs = false): Promise<void> {
  const tab = activeTab(useSession.getState())
  if (tab?.kind !== 'sql') return
  const suggestedName = tab.fileName ?? fileNameForTitle(tab.title)
  const name = await saveSqlFile(tab.id, tab.sql, suggestedName, saveAs)
  if (name === null) return
  useSession.getState().markTabClean(tab.id, { title: name, fileName: name })
}

export async function openSqlFileInTab(): Promise<void> {
  const file = await pickSqlFile()
  if (!file) return
  const { name, text, handle } = file
  const tabId = useSession
    .getState()
    .openSqlInNewTab(text, { title: name, fileName: name, clean: true })
  rememberFileHandle(tabId, handle)
}
