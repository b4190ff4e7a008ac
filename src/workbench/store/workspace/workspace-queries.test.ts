import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const variables = { day: { mode: 'text', value: '1' } }
const typed = { ...variables, api_token: { mode: 'text', value: 'hunter2' } }
const about = { name: 'Revenue', description: 'Per day', connection: 'shop' }
const query = { path: 'a.sql', ...about, variables: typed, sql: 'select :day', rev: 'r0' }
const workspace = {
  id: '0123456789ab',
  name: 'shared',
  root: '/team',
  profiles: [],
  queries: [query],
}

/** The query is open in a tab. */
async function openQuery() {
  const opened = await openSessionStore({
    'workspace.current': () => workspace,
    'workspace.recents': () => [],
    'workspace.readQuery': () => query,
  })
  const { showSnapshot, useWorkspace } = await import('./use-workspace')
  const queries = await import('./workspace-queries')
  await opened.session.getState().connectSaved('a')
  showSnapshot(workspace as never)
  await queries.openWorkspaceQuery('a.sql')
  const { activeTabId: tabId, setSql } = opened.session.getState()
  const isClean = () => {
    const tab = opened.session.getState().tabs.find(({ id }) => id === tabId)
    return tab?.sql === tab?.cleanSql
  }
  const type = (sql: string) => setSql(sql, tabId)
  return { ...opened, ...queries, showSnapshot, useWorkspace, tabId, isClean, type }
}

test('what is typed during a save is not taken for saved, and goes out with the next one', async () => {
  const { bridge, saveLinkedTab, tabId, isClean, type } = await openQuery()
  expect(isClean()).toBe(true)
  type('select 2')
  const first = saveLinkedTab(tabId)
  const write = await bridge.held('workspace.writeQuery')
  type('select 3')
  const second = saveLinkedTab(tabId)
  write.answer({ ok: true, path: 'a.sql', rev: 'r1' })
  expect([await first, isClean()]).toEqual([true, false])

  const next = await bridge.held('workspace.writeQuery')
  expect(next.args[0]).toMatchObject({ sql: 'select 3', baseRev: 'r1', path: 'a.sql' })
  next.answer({ ok: true, path: 'a.sql', rev: 'r2' })
  expect([await second, isClean()]).toEqual([true, true])
})

test("a teammate's change is replaced only after a question", async () => {
  const { session, bridge, saveLinkedTab, useWorkspace, tabId, isClean, type } = await openQuery()
  type('select 2')
  bridge.answers['workspace.writeQuery'] = ({ overwrite }: { overwrite: boolean }) =>
    overwrite ? { ok: true, path: 'a.sql', rev: 'r2' } : { ok: false, conflict: true }
  await saveLinkedTab(tabId)
  const { question } = useWorkspace.getState()
  expect([question, isClean()]).toMatchObject([{ kind: 'overwrite', name: 'Revenue' }, false])
  if (question?.kind === 'overwrite') await question.overwrite()
  expect(isClean()).toBe(true)
  const tab = session.getState().tabs.find(({ id }) => id === tabId)
  expect(tab?.workspaceFile?.rev).toBe('r2')
})

test('a query whose file is gone is written again with its description and connection', async () => {
  const { bridge, saveLinkedTab, showSnapshot, tabId, type } = await openQuery()
  showSnapshot({ ...workspace, queries: [] } as never)
  type('select 2')
  void saveLinkedTab(tabId)
  const write = await bridge.held('workspace.writeQuery')
  expect(write.args[0]).toMatchObject(about)
})

test('a tab follows its file until it holds changes of its own', async () => {
  const { session, bridge, showSnapshot, tabId, isClean, type } = await openQuery()
  const shown = () => session.getState().tabs.find(({ id }) => id === tabId)
  const change = (sql: string, rev: string) => {
    bridge.answers['workspace.readQuery'] = () => ({ ...query, sql, rev })
    showSnapshot({ ...workspace, queries: [{ ...query, rev }] } as never)
  }
  change('select 1, :day', 'r1')
  await vi.waitFor(() => expect(shown()?.sql).toBe('select 1, :day'))
  expect([isClean(), shown()?.workspaceFile?.rev]).toEqual([true, 'r1'])

  type('select 2')
  const reads = bridge.calls.length
  change('select 3', 'r2')
  await new Promise((resolve) => setTimeout(resolve))
  expect([shown()?.sql, shown()?.workspaceFile?.rev, bridge.calls.length]).toEqual([
    'select 2',
    'r1',
    reads,
  ])
})

test("a value that the user has typed outlives a teammate's change, and others follow the file", async () => {
  const { session, bridge, showSnapshot, tabId } = await openQuery()
  const { setQueryVar } = await import('../../editor/query-variables')
  const shown = (id = tabId) => session.getState().tabs.find((tab) => tab.id === id)
  const text = (value: string) => ({ mode: 'text', value }) as const
  const change = async (rev: string, values: Record<string, string>, id = tabId) => {
    const given = Object.entries(values).map(([name, value]) => [name, text(value)])
    const changed = {
      ...query,
      rev,
      sql: `${query.sql} -- ${rev}`,
      variables: Object.fromEntries(given),
    }
    bridge.answers['workspace.readQuery'] = () => changed
    showSnapshot({ ...workspace, queries: [{ ...query, rev }] } as never)
    await vi.waitFor(() => expect(shown(id)?.sql).toBe(changed.sql))
  }
  setQueryVar(tabId, 'day', text('17'))
  await change('r1', { day: '1', until: '5' })
  expect(shown()?.queryVars).toMatchObject({ day: text('17'), until: text('5') })
  expect(shown()?.varsReviewed).toBe(false) // nobody has seen the 5
  setQueryVar(tabId, 'day', text('1')) // as in the file, and yet the user's own
  await change('r2', { day: '2', until: '5' })
  expect(shown()).toMatchObject({ queryVars: { day: text('1') }, varsReviewed: true })

  await session.getState().connectSaved('b')
  await session.getState().connectSaved('a')
  const { id } = session.getState().tabs.find(({ title }) => title === 'Revenue')!
  await change('r3', { day: '3', until: '6' }, id)
  expect(shown(id)?.queryVars).toMatchObject({ day: text('1'), until: text('6') })
})

test('a query still belongs to its file after a look at another connection, and takes no secret there', async () => {
  const { session, bridge, saveLinkedTab, tabId, type } = await openQuery()
  type('select 2, :day, :api_token')
  await session.getState().connectSaved('b')
  await session.getState().connectSaved('a')
  const { tabs } = session.getState()
  const { id } = tabs.find(({ title }) => title === 'Revenue')!
  expect(id).not.toBe(tabId)
  const saved = saveLinkedTab(id)
  const write = await bridge.held('workspace.writeQuery')
  const sql = 'select 2, :day, :api_token'
  expect(write.args[0]).toMatchObject({ path: 'a.sql', baseRev: 'r0', sql })
  expect(write.args[0]).toHaveProperty('variables', variables)
  write.answer({ ok: true, path: 'a.sql', rev: 'r1' })
  expect(await saved).toBe(true)
})

test('a tab of one workspace is never saved into another', async () => {
  const { bridge, saveLinkedTab, showSnapshot, tabId, isClean, type } = await openQuery()
  const written = () => bridge.calls.filter(({ name }) => name === 'workspace.writeQuery')
  type('select 2')
  showSnapshot({ ...workspace, id: 'ffffffffffff' } as never)
  expect(await saveLinkedTab(tabId)).toBe(true) // and says where it belongs
  expect([written(), isClean()]).toEqual([[], false])

  showSnapshot(null) // its own one is opened again for the save
  bridge.answers['workspace.openRecent'] = () => workspace
  bridge.answers['workspace.writeQuery'] = () => ({ ok: true, path: 'a.sql', rev: 'r1' })
  expect([await saveLinkedTab(tabId), isClean()]).toEqual([true, true])
  expect(written()[0]?.args[0]).toMatchObject({ path: 'a.sql', baseRev: 'r0' })
})

test('a failed save says so, and leaves the tab modified', async () => {
  const { bridge, saveLinkedTab, tabId, isClean, type } = await openQuery()
  const { useUpdateToasts } = await import('../use-update-toasts')
  type('select 2')
  const saved = saveLinkedTab(tabId)
  ;(await bridge.held('workspace.writeQuery')).fail('no space left on device')
  expect([await saved, isClean()]).toEqual([true, false])
  expect(useUpdateToasts.getState().toasts.at(-1)?.title).toBe(
    'Could not save: no space left on device',
  )
})

test('a query opens also while the connection is lost, as its screen is still there', async () => {
  const { session, openWorkspaceQuery } = await openQuery()
  session.getState().closeTabsNow([session.getState().activeTabId])
  session.getState().handleWorkerReset()
  await openWorkspaceQuery('a.sql')
  expect(session.getState().tabs).toMatchObject([{}, { title: 'Revenue' }])
})
