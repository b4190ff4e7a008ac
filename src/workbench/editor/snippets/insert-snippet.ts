import { insertSnippetIntoEditor } from '../last-focused-editor'
import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { previewBody } from './snippet'

/**
 * Inserts the snippet at the caret of the editor that was used last. Without one, opens it as plain text in
 * an empty tab.
 */
export function insertSnippet(body: string): void {
  if (insertSnippetIntoEditor(body)) return
  const session = useSession.getState()
  const tab = activeTab(session)
  const text = previewBody(body)
  if (tab?.kind !== 'sql' || tab.sql.trim() !== '') {
    session.openSqlInNewTab(text)
    return
  }
  session.setSql(text, tab.id)
  useWorkbench.getState().showEditor()
}
