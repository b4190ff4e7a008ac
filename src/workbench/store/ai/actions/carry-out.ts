// Carries out a card that the user has approved, through the same actions as the user's own clicks,
// and waits for the outcome.

import { isAgentReadSql } from '../../../../shared/ai/is-agent-read-sql'
import { keptServerText } from '../../../../shared/errors/written-by-routine'
import { dialectFor } from '../../../../shared/engines/sql-dialect'
import type { AgentAction } from '../../../../shared/ai/normalize-action'
import { applyTableView, restoreTableView } from '../../tables/table-view'
import { activeTab } from '../../tabs/patch-tab'
import { putSqlInTab } from '../put-sql-in-tab'
import { tabResultData } from './action-result'
import { runRefusal } from './card-refusal'
import { changeNotes } from './change-notes'
import { previewChange } from './preview-change'
import { readInSandbox } from './read-in-sandbox'
import { runInTab } from './run-in-tab'
import type { CardRun } from './card-desk'

/** Carries out the approved action. An error that is thrown here fails the card with its message. */
export async function carryOut(run: CardRun): Promise<void> {
  const { store, desk, card } = run
  const { action, id } = card
  // Checked again at approval, because a Safe Run may have started or the connection become
  // read-only since the proposal. Actions other than run_query and propose_change pass through
  // here untouched.
  const refusal = runRefusal(card, store.getState())
  if (refusal !== undefined) {
    desk.settle(id, 'failed', refusal)
    return
  }
  switch (action.name) {
    case 'show_table':
      return showTable(run, action)
    case 'open_in_editor':
      putSqlInTab(store.getState(), action.sql)
      desk.settle(id, 'applied', 'Opened in a new editor tab. Not run.')
      return
    case 'run_query': {
      // Tested against the engine of the present connection, and before a tab opens, so a refused
      // query leaves no tab behind.
      if (!isAgentReadSql(action.sql, store.getState().activeConfig?.engine)) {
        desk.settle(id, 'failed', 'This query is not read-only. Nothing ran.')
        return
      }
      const tabId = openTab(run, action.sql, action.title)
      // The sandbox choice was stored on the card when it was proposed. Both paths settle the card
      // themselves.
      if (card.sandboxed) return readInSandbox(run, tabId, action.sql)
      return runInTab(run, tabId, { isWrite: false })
    }
    case 'propose_change': {
      const tabId = openTab(run, action.sql)
      // Any mode other than preview runs the text directly in the tab, as a write.
      if (card.mode === 'preview') return previewChange(run, tabId, action.sql)
      return runInTab(run, tabId, { isWrite: true })
    }
    case 'remember':
    case 'forget':
      return changeNotes(run, action)
  }
}

/**
 * Puts the id on the card before anything runs, since cancelCard takes a card without a tabId as
 * one that has started nothing. The patch replaces the card in the store, so the card in the run
 * object still lacks the id and callers must pass it on.
 */
function openTab({ store, desk, card }: CardRun, sql: string, title?: string): string {
  const tabId = putSqlInTab(store.getState(), sql, title)
  desk.patch(card.id, { tabId })
  return tabId
}

async function showTable(
  { store, desk, card: { id, view = {} } }: CardRun,
  { schema, table }: Extract<AgentAction, { name: 'show_table' }>,
): Promise<void> {
  const { getState: get, setState: set } = store
  await get().openTable(schema, table, { preview: false })
  // Success is judged by the tab that is active after the call, not by a return value.
  const tab = activeTab(get())
  // Compares the schema too: another one may have a table of the same name.
  if (tab?.kind !== 'table' || tab.tableSchema !== schema || tab.tableName !== table) {
    desk.settle(id, 'failed', 'Could not open the table.')
    return
  }
  const tabId = tab.id
  const snapshot = await applyTableView(set, get, tabId, view)
  // The card may have been cancelled while the view was being applied. It already has its answer
  // then, so only the view is put back.
  if (!desk.findOpen(id)) return restoreTableView(set, get, tabId, snapshot)

  const shown = get().tabs.find((open) => open.id === tabId)
  const patch = { snapshot, tabId }
  if (!shown) desk.settle(id, 'cancelled', 'The tab was closed.')
  else if (shown.queryError) {
    // The full message becomes the card's note, while dbError holds the kept text that is sent as
    // the database's error.
    const dbError = keptServerText(shown.queryError, shown.queryErrorCode)
    desk.fail(id, shown.queryError, { ...patch, dbError })
  } else {
    const { activeConfig } = get()
    const sql = `SELECT * FROM ${dialectFor(activeConfig?.engine).qualify(schema, table)}`
    const { queryResult: page, pageSize } = shown
    // With a page size of 100, a page of 100 rows is reported as truncated even if the table ends
    // exactly there, and one of 99 rows only if the page itself says so.
    const isFull = page !== null && page.rowCount >= pageSize // the table may have more
    const data = page
      ? await tabResultData({ ...page, sql, truncated: page.truncated || isFull }, get)
      : undefined
    const isSettled = desk.settle(id, 'applied', undefined, { patch, data })
    // Building the data awaits, so the card can be settled in that gap too. A false from settle
    // means that the view must be undone.
    if (!isSettled) await restoreTableView(set, get, tabId, snapshot)
  }
}
