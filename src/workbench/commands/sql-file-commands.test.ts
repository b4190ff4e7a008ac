/*
 * Checks where a save ends up once a tab opened from a shared query has been given a file of its
 * own. The helper opens the query, saves it once through a fake file picker, and hands back the
 * means to type, save and look at the result. One test follows the tab across a change of
 * connection, the other alters the file behind the tab's back.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const query = { path: 'a.sql', name: 'Revenue', variables: {}, sql: 'select 1', rev: 'r0' }
const workspace = { id: '0123456789ab', name: 'shared', profiles: [], queries: [query] }

/** A query of the team that the user has saved to a file of their own. */
async function savedElsewhere() {
  const { session, bridge } = await openSessionStore({ 'workspace.readQuery': () => query })
  // The handle reads and writes this object, so a test can also change the file directly, as
  // another program would.
  const disk = { text: '' }
  const handle = {
    name: 'mine.sql',
    getFile: async () => new File([disk.text], 'mine.sql'),
    createWritable: async () => ({
      write: async (text: string) => void (disk.text = text),
      close: async () => {},
    }),
  }
  Object.assign(window, { showSaveFilePicker: async () => handle })
  const { saveActiveSqlTab } = await import('./sql-file-commands')
  const { useWorkspace, showSnapshot } = await import('../store/workspace/use-workspace')
  const { openWorkspaceQuery } = await import('../store/workspace/workspace-queries')
  await session.getState().connectSaved('a')
  showSnapshot(workspace as never)
  await openWorkspaceQuery('a.sql')
  // This Save As unlinks the tab from a.sql. Without it, the saves in the tests would be tried on
  // the shared query first.
  await saveActiveSqlTab(true)
  const type = (sql: string) => session.getState().setSql(sql)
  const question = () => useWorkspace.getState().question
  return { session, bridge, disk, saveActiveSqlTab, type, question }
}

test('after Save As a tab belongs to its new file alone, also after a look at another connection', async () => {
  const { session, bridge, disk, saveActiveSqlTab, type } = await savedElsewhere()
  type('select 2')
  await saveActiveSqlTab()
  expect(disk.text).toBe('select 2')
  await session.getState().connectSaved('b')
  await session.getState().connectSaved('a')
  type('select 3')
  // From here on the picker rejects. A save that asked for a place again would leave 'select 2' on
  // the disk, and the next check would fail.
  Object.assign(window, { showSaveFilePicker: () => Promise.reject(new Error('asked again')) })
  await saveActiveSqlTab()
  expect(disk.text).toBe('select 3')
  expect(bridge.calls.some(({ name }) => name === 'workspace.writeQuery')).toBe(false)
})

test('what another program wrote to the file is replaced only after a question', async () => {
  const { disk, saveActiveSqlTab, type, question } = await savedElsewhere()
  disk.text = 'theirs'
  type('mine')
  await saveActiveSqlTab()
  // 'theirs' is neither what the tab last wrote nor what it is about to write, so the save stops
  // at the question and the file stays as it is.
  expect([disk.text, question()]).toMatchObject(['theirs', { kind: 'overwrite', name: 'mine.sql' }])
  const asked = question()
  if (asked?.kind === 'overwrite') await asked.overwrite()
  expect(disk.text).toBe('mine')
})
