/*
 * Checks which changes of a session store are announced, and the wording of run outcomes. `listen`
 * opens a store, compares each state with the one before and keeps only news that has something to
 * say. Calling `heard` also empties the collection, so each expectation covers just the steps
 * since the last call. The last two tests need no store and call the wording function directly.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'
import type { TabPatch } from '../store/session/workbench-tab'
import { announcementsFor, describeQueryOutcome, type Announcements } from './announcements'

afterEach(() => vi.unstubAllGlobals())

async function listen() {
  const { session, bridge } = await openSessionStore()
  const { patchTabById } = await import('../store/tabs/patch-tab')
  const heard: Announcements[] = []
  session.subscribe((state, previous) => {
    const news = announcementsFor(state, previous)
    if (news.status || news.alert) heard.push(news)
  })
  const patch = (id: string, change: TabPatch) => patchTabById(session.setState, id, change)
  return { session, bridge, patch, heard: () => heard.splice(0) }
}

test('connections are announced by their outcome', async () => {
  const { session, bridge, heard } = await listen()
  await session.getState().connectSaved('a')
  await session.getState().connectSaved('b')
  expect(heard()).toEqual([{ status: 'Connected to a' }, { status: 'Connected to b' }])
  await session.getState().disconnect()
  expect(heard()).toEqual([{ status: 'Disconnected' }])
  bridge.answers['vault.connectById'] = () => Promise.reject(new Error('refused'))
  await session.getState().connectSaved('a')
  expect(heard()).toEqual([{ alert: 'Connection failed' }])
})

test('a run is announced at its end, unless the user looked elsewhere', async () => {
  const { session, patch, heard } = await listen()
  const { activeTabId: first, openSqlInNewTab, setActiveTab } = session.getState()
  patch(first, { queryRunState: 'running' })
  const queryFailedIn = { linesBefore: 6, txnState: 'none' } as const // line 7 of the editor
  patch(first, {
    queryRunState: 'idle',
    queryError: 'no such type\nLINE 1, COLUMN 9',
    queryFailedIn,
  })
  expect(heard()).toEqual([{ alert: 'Query failed: no such type\nLINE 7, COLUMN 9' }])

  patch(first, { queryRunState: 'running', queryError: null })
  // The new tab takes over as the active one, so the run ends out of view. Coming back compares
  // two different tab ids, which stays silent too.
  openSqlInNewTab('select 1')
  patch(first, { queryRunState: 'idle' })
  setActiveTab(first)
  expect(heard()).toEqual([])
})

test.each([
  ['cancelled', 'Query cancelled'],
  ['disconnected', 'Connection dropped: gone'],
  ['failed', 'Query failed: no'],
] as const)('a run that was %s', (phase, text) => {
  // The error text is passed each time, yet the first two phases win over it.
  expect(describeQueryOutcome(null, 'no', phase, 'gone')).toBe(text)
})

test('a result is told by its command, its rows and its time', () => {
  const result = { columns: [], command: 'UPDATE', rowCount: 1, truncated: false, durationMs: 12.4 }
  // 12.4 ms is rounded to 12. A SELECT isn't named, so the second text starts with its rows.
  const told = (change: object) => describeQueryOutcome({ ...result, ...change }, null, 'succeeded')
  expect(told({})).toBe('UPDATE · 1 row · 12 ms')
  expect(told({ command: 'SELECT', rowCount: 300, truncated: true })).toBe(
    '300 rows (truncated) · 12 ms',
  )
})
