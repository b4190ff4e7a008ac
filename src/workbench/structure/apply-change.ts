// Runs a change of a table as the user's own statement, and lets whatever shows the table follow it.

import { errorText } from '../../shared/errors/error-text'
import { lossOf } from '../../shared/errors/loss'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { createTableTab } from '../store/session/workbench-tab'
import { ipc } from '../base/ipc'
import { sendForTab, whyUnchanged } from '../store/query/primary-requests'
import { pendingChangesRefusal } from '../store/safe-mode/pending-changes-refusal'
import { useSession } from '../store/use-session'

/** Returns false when the user declined. Throws when the change is refused or fails. */
export async function applyChange(tabId: string, sql: string): Promise<boolean> {
  const { confirmUserSqlDetailed, activeConfig } = useSession.getState()
  const refusal = pendingChangesRefusal(useSession.getState())
  if (refusal !== undefined) throw new Error(refusal)
  const answer = await confirmUserSqlDetailed(sql, { force: true, summary: sql })
  if (!answer.ok) {
    if (answer.reason === 'refused') throw new Error(answer.message)
    return false
  }
  const send = () => ipc.query.run(sql, undefined, { isUnlimited: true })
  const sent = sendForTab(useSession.getState, tabId, send, 'write')
  const { txnState } = await sent.catch((error: unknown) => {
    if (lossOf(error)) throw error
    const reason = errorText(error).replace(/\.$/, '')
    throw new Error(whyUnchanged(tabId, `${reason}. Nothing was changed.`), { cause: error })
  })
  const isSameSession = useSession.getState().activeConfig === activeConfig
  if (txnState && isSameSession) useSession.setState({ txnState })
  return true
}

/** The tabs of a renamed table, and the edits that wait in them, go on under its new name. */
export function followRenamedTable(schema: string, from: string, to: string): void {
  const isRenamed = (tab: WorkbenchTab) =>
    tab.kind === 'table' && tab.tableSchema === schema && tab.tableName === from
  const titleOf = (name: string) => createTableTab(0, schema, name).title
  useSession.setState(({ tabs, pendingEditsByTab }) => ({
    tabs: tabs.map((tab) =>
      isRenamed(tab)
        ? { ...tab, tableName: to, title: tab.title === titleOf(from) ? titleOf(to) : tab.title }
        : tab,
    ),
    pendingEditsByTab: new Map(
      [...pendingEditsByTab].map(([tabId, edits]) => [
        tabId,
        edits.map((edit) =>
          edit.schema === schema && edit.table === from ? { ...edit, table: to } : edit,
        ),
      ]),
    ),
  }))
}
