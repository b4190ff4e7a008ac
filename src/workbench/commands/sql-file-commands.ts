// Saving the active editor to a file, and opening a file in an editor.

import {
  fileNameForTitle,
  pickSqlFile,
  readSqlFile,
  rememberFile,
  saveSqlFile,
  wouldReplaceChanges,
} from './sql-files'
import type { PickedFile } from '../../shared/bridge/page-hooks'
import type { PickedTextFile } from '../base/text-files'
import { errorText } from '../../shared/errors/error-text'
import { activeTab } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { ask } from '../store/workspace/use-workspace'
import { saveLinkedTab, unlinkTab } from '../store/workspace/workspace-queries'
import { useUpdateToasts } from '../store/use-update-toasts'

/** Does nothing unless an editor is active. The tab stays modified when nothing was written. */
export async function saveActiveSqlTab(saveAs = false): Promise<void> {
  const tab = activeTab(useSession.getState())
  if (tab?.kind !== 'sql') return
  const { id, sql, title, fileName: name = fileNameForTitle(title) } = tab
  // Save As comes before the other checks, so it neither writes to a linked query nor asks about
  // changes in the tab's old file.
  if (saveAs) return saveToFile(tab, saveAs)
  // A true result means that the linked query has dealt with this save, so no file is touched.
  if (await saveLinkedTab(id)) return
  // Keeps the tab that was read at the start. If the user turns to another tab while the question
  // is open, the answer still writes the tab that the question was about.
  const overwrite = () => saveToFile(tab)
  // This function doesn't wait for the answer: it returns once the question is put, and the file
  // is written when `overwrite` is called.
  if (await wouldReplaceChanges(id, sql)) {
    ask({ kind: 'overwrite', name, reason: 'fileChanged', overwrite })
  } else await overwrite()
}

async function saveToFile(
  { id, sql, title, fileName = fileNameForTitle(title) }: WorkbenchTab,
  saveAs = false,
): Promise<void> {
  try {
    const name = await saveSqlFile(id, sql, fileName, saveAs)
    // The user closed the picker. The tab stays modified and keeps its link to a shared query, if
    // it has one.
    if (name === null) return
    // Passes along the text that was written, since the editor may hold newer text by the time the
    // file is done.
    useSession.getState().markTabClean(id, { title: name, fileName: name, sql })
    unlinkTab(id) // or the next save would go to the team's file
  } catch (error) {
    tell(`${fileName} was not saved`, error)
  }
}

export async function openSqlFileInTab(): Promise<void> {
  try {
    const file = await pickSqlFile()
    // Null means that the user chose no file, which needs no message.
    if (file) openInTab(file)
  } catch (error) {
    tell('The file could not be read', error)
  }
}

/** Opens a file that the user chose elsewhere. */
export async function openChosenSqlFile(chosen: PickedFile): Promise<void> {
  try {
    openInTab(await readSqlFile(chosen))
  } catch (error) {
    tell('The file could not be read', error)
  }
}

function openInTab(file: PickedTextFile): void {
  const { name, text } = file
  const { openSqlInNewTab } = useSession.getState()
  // The tab has to be opened first, because files are remembered by tab id. It starts clean, as
  // its text is what the file holds.
  const tabId = openSqlInNewTab(text, { title: name, fileName: name, clean: true })
  // A file that comes without a handle is not remembered, so the first save of this tab has no
  // known place to write to.
  rememberFile(tabId, file)
}

function tell(title: string, error: unknown): void {
  const detail = errorText(error)
  useUpdateToasts.getState().push({ id: 'sql-file', tone: 'warn', title, detail, actions: [] })
}
