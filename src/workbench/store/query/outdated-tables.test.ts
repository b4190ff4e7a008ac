import { afterEach, expect, test, vi } from 'vitest'
import { openTable } from '../../../../tests/support/table-server'

afterEach(() => vi.unstubAllGlobals())

test('an open table notices what changed elsewhere, and what a rollback took back', async () => {
  const { server, store, tab, loaded } = await openTable('sqlite', [
    'CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT)',
    `INSERT INTO t VALUES (1, 'Ann'), (2, 'Bo')`,
  ])
  const { shouldReload } = await import('./outdated-tables')
  const table = tab().id
  const isDue = () => shouldReload(store(), table)
  const run = async (sql: string) => {
    store().openSqlInNewTab(sql)
    await store().runQuery({ sql }) // as after the confirmation
    await vi.waitFor(() => expect(store().schemaLoading).toBe(false))
    expect(tab().queryError).toBeNull()
  }
  const refresh = async () => {
    store().setActiveTab(table)
    store().refreshTable()
    return (await loaded()).rows
  }
  try {
    await run(`SELECT * FROM t; CREATE TABLE other (id); INSERT INTO other VALUES (1)`)
    expect(isDue()).toBe(false)

    await run('DELETE FROM "t" WHERE id = 1')
    expect(isDue()).toBe(true)
    expect(await refresh()).toEqual([[2, 'Bo']])
    expect(isDue()).toBe(false)

    await run(`BEGIN; UPDATE main.T SET name = 'in doubt'`)
    expect(isDue()).toBe(false) // a read that failed would undo the transaction
    expect(await refresh()).toEqual([[2, 'in doubt']])
    await run('ROLLBACK')
    expect(isDue()).toBe(true)
    store().setActiveTab(table)
    store().updateCell(0, 1, 'Cid')
    expect(isDue()).toBe(true)
    expect(await refresh()).toEqual([[2, 'Bo']])
    expect(store().pendingEditsByTab.get(table)).toMatchObject([{ newValue: 'Cid' }])
  } finally {
    await server.close()
  }
})
