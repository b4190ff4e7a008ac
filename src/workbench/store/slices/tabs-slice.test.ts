/*
 * Checks through the real session store what closing tabs does to the active tab, to unsaved work
 * and to a save that is still running, and that diagrams are not opened twice. Each test gets a
 * fresh store that begins with one empty tab, so the expected tab counts include it. State that
 * would need a database, such as a table tab or its pending edits, is put in with setState, and
 * then the store's actions are called as the window would call them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { PendingEdit } from '../session/pending-edit'
import { createTableTab } from '../session/workbench-tab'

let session: Awaited<ReturnType<typeof openSessionStore>>['session']
beforeEach(async () => {
  session = (await openSessionStore()).session
})
afterEach(() => vi.unstubAllGlobals())

const openTabs = (count: number) =>
  Array.from({ length: count }, () => session.getState().openSqlInNewTab('', { title: 'x' }))

test.each([
  ['in the middle', [2], 2, 3],
  ['the last one', [4], 4, 3],
  ['with all to its right', [2, 3, 4], 3, 1],
  ['another one', [0], 2, 2],
])('closing a tab %s leaves the nearest active', (_, closed, active, next) => {
  const first = session.getState().activeTabId
  const ids = openTabs(5)
  // With the initial tab gone, the indexes in the table above are the positions of the tabs.
  session.getState().closeTab(first)
  session.getState().setActiveTab(ids[active]!)
  session.getState().closeTabsNow(closed.map((index) => ids[index]!))
  expect(session.getState().activeTabId).toBe(ids[next])
})

test('tabs with unsaved work are closed only after a question', () => {
  const table = createTableTab(50, 'public', 'orders')
  session.setState(({ tabs }) => ({ tabs: [...tabs, table] }))
  // Three times the same empty object will do, since only the length of the list is counted.
  const edits = Array<PendingEdit>(3).fill({} as PendingEdit)
  session.setState({ pendingEditsByTab: new Map([[table.id, edits]]) })
  session.getState().openSqlInNewTab('select 1', { title: 'typed' })
  session.getState().openSqlInNewTab('select 2', { clean: true })
  session.getState().requestCloseTabs([table.id])
  expect(session.getState().closeTabsRequest).toMatchObject({
    dirtyTitles: ['orders'],
    editCount: 3,
  })
  session.getState().cancelCloseTabs()
  // All four tabs are asked for, but only two have something to lose: the empty first tab and the
  // clean one are not named. They stay open too until the question is answered.
  session.getState().requestCloseTabs(session.getState().tabs.map(({ id }) => id))
  expect(session.getState().closeTabsRequest?.dirtyTitles).toEqual(['orders', 'typed'])
  expect(session.getState().tabs).toHaveLength(4)

  session.getState().confirmCloseTabs()
  const { tabs, activeTabId, pendingEditsByTab, closeTabsRequest } = session.getState()
  // Closing every tab leaves one new empty tab in front.
  expect(tabs).toMatchObject([{ id: activeTabId, title: 'query-1.sql', sql: '' }])
  expect([pendingEditsByTab.size, closeTabsRequest]).toEqual([0, null])
})

test.each([
  ['closes once all is saved', [], null],
  ['asks when something could not be saved', [{} as PendingEdit], 1],
])('a tab that is closed while it saves goes to the back, and %s', async (_, left, asksAbout) => {
  const table = createTableTab(50, 'public', 'orders')
  session.setState(({ tabs }) => ({ tabs: [...tabs, table], activeTabId: table.id }))
  session.setState({ pendingEditsByTab: new Map([[table.id, [{} as PendingEdit]]]) })
  const { noteSave } = await import('../tabs/saves-of-tabs') // of this store
  let answer!: () => void
  const save = noteSave(table.id, new Promise<void>((resolve) => (answer = resolve)))
  session.getState().requestCloseTabs([table.id])
  expect(session.getState().activeTabId).not.toBe(table.id)
  expect(session.getState().tabs).toHaveLength(2)

  session.setState({ pendingEditsByTab: new Map([[table.id, left]]) })
  answer()
  await save
  // The save settles before the store has acted on it; a timer lets the waiting continuation
  // finish first.
  await new Promise((resolve) => setTimeout(resolve))
  const { tabs, closeTabsRequest } = session.getState()
  expect(tabs).toHaveLength(asksAbout === null ? 1 : 2)
  expect(closeTabsRequest?.editCount ?? null).toBe(asksAbout)
})

test('one diagram for one set of tables, in whatever order', () => {
  session.getState().openErDiagram({ tables: ['b', 'a'] })
  const { activeTabId } = session.getState()
  // Another diagram comes to the front, or the last call could not show that it goes back to the
  // first.
  session.getState().openErDiagram({ schema: 'crm' })
  session.getState().openErDiagram({ tables: ['a', 'b'] })
  expect(session.getState().activeTabId).toBe(activeTabId)
  expect(session.getState().tabs).toHaveLength(3)
})
