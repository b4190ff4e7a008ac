// The ways to the assistant: its panel, and a question about the SQL that the user has open.

import { markSecretsForModel } from '../../shared/redaction/secret-to-fill-in'
import { aiConfigured } from '../store/ai/ai-configured'
import { focusComposer } from '../store/ai/use-composer-focus'
import { schemaForChat } from '../store/ai/schema-for-chat'
import { resolveRunTarget, trustedCaret } from '../store/query/run-target'
import type { Session } from '../store/session/session'
import { activeTab } from '../store/tabs/patch-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { watchSession } from '../store/watch-session'

export function toggleAssistant(session: Session): void {
  if (session.canvasMode === 'database' && session.rightPanelMode === 'ai') {
    session.setRightPanelMode(null)
  } else openAssistant(session)
}

/** Asks about the selection, or else the whole text. Without any text, it only opens the panel. */
export async function askAboutSql(session: Session): Promise<void> {
  openAssistant(session)
  const tab = activeTab(session)
  if (tab?.kind !== 'sql' || !tab.sql.trim() || !aiConfigured(session.settings)) return
  const caret = trustedCaret(tab, useWorkbench.getState().carets)
  const sql = resolveRunTarget(tab.sql, 'selection', caret)?.sql ?? tab.sql
  const isSameSession = watchSession(useSession.getState)
  await schemaForChat(useSession.getState, [sql]) // loads the columns, which tell the passwords
  if (!isSameSession()) return
  const shown = markSecretsForModel(sql, useSession.getState().schema?.columns)
  const question = ['Explain or improve this SQL:', '', '```sql', shown, '```']
  await session.aiAsk(question.join('\n'))
}

function openAssistant(session: Session): void {
  if (session.connectionState === 'connected') session.setCanvasMode('database')
  session.setRightPanelMode('ai')
  focusComposer()
}
