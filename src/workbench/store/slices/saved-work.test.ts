/*
 * Drives the session store from outside to check what survives saving: SQL with its variables, a
 * table with its filters and hidden columns, and statements from the history. Each test opens its
 * own store, connects to `a`, acts through the store's methods and then compares the active tab
 * with the stored settings. The history test also holds back answers of the bridge to make them
 * arrive in the wrong order.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import type { SavedQuery } from '../../../shared/settings/saved-query'
import { SettingsShape } from '../../../shared/settings/settings-shape'
import { activeTab, patchTabById } from '../tabs/patch-tab'

afterEach(() => vi.unstubAllGlobals())

async function connected() {
  const store = await openSessionStore()
  const { session, settings } = store
  await session.getState().connectSaved('a')
  // Parses the settings again on each call, so an assertion sees what was stored since the last
  // one.
  const stored = (connection = 'a') => {
    const { savedQueries } = SettingsShape.parse(settings)
    return savedQueries[connection] ?? []
  }
  return { ...store, stored, tab: () => activeTab(session.getState())! }
}

test('a saved text keeps its variables, its name and its place when it is saved again', async () => {
  const { session, stored, tab } = await connected()
  const { getState } = session
  getState().openSqlInNewTab('select :a, :long')
  // The value of `long` has 10,001 characters and `gone` occurs nowhere in the SQL. The later
  // assertion requires only that `a` is kept.
  patchTabById(session.setState, tab().id, {
    queryVars: {
      a: { mode: 'number', value: '1' },
      long: { mode: 'text', value: 'x'.repeat(10_001) },
      gone: { mode: 'text', value: 'y' },
    },
  })
  await getState().saveCurrentTab('  ')
  expect(stored()).toEqual([])
  await getState().saveCurrentTab(' Totals ')
  await getState().saveSqlAsQuery('Newer', 'select 2')
  // The newest query comes first, so `Totals` has moved to index 1 behind `Newer`.
  const id = stored()[1]!.id
  expect(tab()).toMatchObject({ savedQueryId: id, cleanSql: 'select :a, :long' })

  // The blank name must not replace `Totals`, and the folder must lose its outer spaces.
  await getState().updateSavedQuery(id, { folder: ' Reports ', favorite: true, name: ' ' })
  getState().setSql('select :a')
  await getState().updateSavedQueryFromTab(id)
  // `Totals` was updated last and still stands second: an update does not move a query to the
  // front.
  expect(stored().map(({ name }) => name)).toEqual(['Newer', 'Totals'])
  expect(stored()[1]).toMatchObject({
    folder: 'Reports',
    favorite: true,
    sql: 'select :a',
    variables: { a: { mode: 'number', value: '1' } },
  })

  // A blank folder removes the key itself, hence the check of the keys rather than of a value.
  await getState().updateSavedQuery(id, { folder: ' ', favorite: false })
  expect(Object.keys(stored()[1]!)).not.toContain('folder')
  getState().openSavedQuery(id)
  expect(tab()).toMatchObject({ title: 'Totals', sql: 'select :a', cleanSql: 'select :a' })
  await getState().deleteSavedQuery(id)
  expect(stored()).toHaveLength(1)
})

test('a saved table opens as it was, with its filters switched on and off', async () => {
  const { session, stored, tab } = await connected()
  const { getState } = session
  await getState().openTable('public', 'orders')
  getState().addFilter({ id: 'f', column: 'n', op: 'NOT IN', value: '1, 2', enabled: false })
  getState().setHiddenColumns(new Set(['x']))
  await getState().saveCurrentTab('Open orders')
  const [saved] = stored() as [SavedQuery]
  getState().openSavedQuery(saved.id)
  expect(tab()).toMatchObject({
    tableName: 'orders',
    savedQueryId: saved.id,
    hiddenColumns: new Set(['x']),
    filters: [{ op: 'NOT IN', enabled: false }],
  })
  // One tab comes from `openTable` and one from `openSavedQuery`, which does not reuse the first.
  expect(getState().tabs.filter(({ kind }) => kind === 'table')).toHaveLength(2)
})

test('the history shows the answer to the last question, and saves statements where they ran', async () => {
  const { session, bridge, stored } = await connected()
  const { getState } = session
  const first = getState().loadHistory({ status: 'error', connectionId: '' })
  // Called without a filter, this must still ask for `status: 'error'` from the call before. The
  // empty connection id is not sent.
  const second = getState().loadHistory()
  const [older, newer] = [await bridge.held('history.list'), await bridge.held('history.list')]
  expect(newer.args).toEqual([{ limit: 500, status: 'error' }])
  // The second question is answered first. The late answer with id 1 must then not overwrite id 2.
  newer.answer([{ id: 2 }])
  older.answer([{ id: 1 }])
  await Promise.all([first, second])
  expect(getState().history).toEqual([{ id: 2 }])

  // The session is connected to `a`, but the statement ran on `b` and must be stored there.
  await getState().saveHistoryAsSnippet('select 1', 'Elsewhere', 'b')
  expect(stored('b')).toMatchObject([{ name: 'Elsewhere', sql: 'select 1' }])
})
