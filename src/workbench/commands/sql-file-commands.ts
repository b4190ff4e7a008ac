// Saving the active editor to a file, and opening a file in an editor.

import { fileNameForTitle, pickSqlFile, rememberFileHandle, saveSqlFile } from './sql-files'
import { errorText } from '../../shared/errors/error-text'
import { activeTab } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'
import { saveLinkedTab } from '../store/workspace/workspace-queries'
import { useUpdateToasts } from '../store/use-update-toasts'

/** Does nothing unless an editor is active. The tab stays modified when nothing was written. */
export async function saveActiveSqlTab(saveAs = false): Promise<void> {
  const tab = activeTab(useSession.getState())
  if (tab?.kind !== 'sql') return
  const { id, sql, title, fileName = fileNameForTitle(title) } = tab
  if (!saveAs && (await saveLinkedTab(id))) return
  try {
    const name = await saveSqlFile(id, sql, fileName, saveAs)
    if (name === null) return
    useSession.getState().markTabClean(id, { title: name, fileName: name, sql })
  } catch (error) {
    tell(`${fileName} was not saved`, error)
  }
}

export async function openSqlFileInTab(): Promise<void> {
  try {
    const file = await pickSqlFile()
    if (!file) return
    const { name, text, handle } = file
    const { openSqlInNewTab } = useSession.getState()
    const tabId = openSqlInNewTab(text, { title: name, fileName: name, clean: true })
    rememberFileHandle(tabId, handle)
  } catch (error) {
    tell('The file could not be read', error)
  }
}

function tell(title: string, error: unknown): void {
  const detail = errorText(error)
  useUpdateToasts.getState().push({ id: 'sql-file', tone: 'warn', title, detail, actions: [] })
}
