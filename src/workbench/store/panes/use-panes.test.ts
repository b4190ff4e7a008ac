import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { createTableTab } from '../session/workbench-tab'

let opened: Awaited<ReturnType<typeof openPanes>>
beforeEach(async () => {
  opened = await openPanes()
})
afterEach(() => vi.unstubAllGlobals())

async function openPanes() {
  const { session, storage } = await openSessionStore()
  const { usePanes, snapshot } = await import('./use-panes')
  const { visibleTabs } = await import('../../commands/visible-tabs')
  const { runCommand } = await import('../../commands/run-command')
  await session.getState().connectSaved('a')
  const open = (...titles: string[]) =>
    titles.map((title) => session.getState().openSqlInNewTab(`-- ${title}`, { title }))
  const shown = (pane?: 'primary' | 'secondary') => visibleTabs(pane).map(({ title }) => title)
  const active = () =>
    session.getState().tabs.find(({ id }) => id === session.getState().activeTabId)?.title
  return { session, storage, usePanes, snapshot, runCommand, open, shown, active }
}

test('a single tab is joined by a new one on the right', () => {
  const { session, runCommand, shown, active } = opened
  const [first] = session.getState().tabs
  expect(runCommand('nextPane')).toBe(false)
  runCommand('splitPane')
  expect(shown('primary')).toEqual([first?.title])
  expect(shown()).toEqual([active()])

  runCommand('newTab') // opens where one works, and the left pane stays as it was
  expect(shown()).toHaveLength(2)
  runCommand('nextPane')
  expect(active()).toBe(first?.title)
  expect(runCommand('closePane')).toBe(true)
  expect(shown()).toHaveLength(3)
})

test('a closed tab leaves the focus in its pane, and the last one in the other', () => {
  const { session, usePanes, open, active } = opened
  const [a, b, , d] = open('a', 'b', 'c', 'd')
  usePanes.getState().splitRight(b)
  usePanes.getState().splitRight(d)
  session.getState().setActiveTab(a!)
  session.getState().setActiveTab(b!)
  session.getState().closeTab(b!)
  expect(active()).toBe('d')
  session.getState().closeTab(d!)
  expect(active()).toBe('a')
  expect(usePanes.getState().secondary).toBeNull()
})

test('a table that was only looked at stays on the right beside the next one', async () => {
  const { session, runCommand, shown } = opened
  await session.getState().openTable('public', 'orders')
  runCommand('splitPane')
  await session.getState().openTable('public', 'users')
  expect(shown('secondary')).toEqual(['orders'])
  expect(shown('primary')).toContain('users')
})

test('a dropped tab lands before the one it was dropped on', () => {
  const { usePanes, open, shown } = opened
  const [a, b, , d] = open('a', 'b', 'c', 'd')
  const { placeTab } = usePanes.getState()
  placeTab(d!, 'secondary', undefined)
  placeTab(b!, 'secondary', d)
  expect(shown('secondary')).toEqual(['b', 'd'])
  placeTab(d!, 'primary', a)
  placeTab(a!, 'primary', undefined)
  expect(shown('primary').slice(1)).toEqual(['d', 'c', 'a'])
})

test('each connection keeps its layout, also when a tab on the left is closed', async () => {
  const { session, usePanes, snapshot, open, shown, active } = opened
  const [a, , c] = open('a', 'b', 'c', 'd')
  usePanes.getState().splitRight(c)
  session.getState().closeTab(a!)
  await session.getState().connectSaved('b')
  expect(snapshot().secondary).toBeNull()

  await session.getState().connectSaved('a')
  expect(shown('secondary')).toEqual(['c'])
  expect(active()).toBe('c')
})

test('a table is read when a closed neighbour leaves it in sight, in either pane', async () => {
  const { session, usePanes, open } = opened
  const [left, right] = open('left', 'right')
  const tables = ['orders', 'users'].map((name) => createTableTab(50, 'public', name)) // as restored
  session.setState(({ tabs }) => ({ tabs: [...tabs, ...tables] }))
  const { moveTab, focusPane } = usePanes.getState()
  moveTab(tables[1]!.id, 'secondary')
  moveTab(right!, 'secondary')
  session.setState(({ tabs }) => ({
    tabs: tabs.map((tab) => tables.find(({ id }) => id === tab.id) ?? tab), // not read yet
  }))
  focusPane('primary')
  session.getState().setActiveTab(left!)
  session.getState().closeTab(right!)
  session.getState().closeTab(left!)
  const states = () =>
    session
      .getState()
      .tabs.filter(({ kind }) => kind === 'table')
      .map(({ queryRunState, queryResult }) => queryResult !== null || queryRunState === 'running')
  await expect.poll(states).toEqual([true, true])
})
