import { expect, test } from 'vitest'
import { openTable } from '../../../../tests/support/table-server'

test('every row of a table with large values is on one of its pages', async () => {
  const { server, store, tab, loaded } = await openTable('sqlite', [
    'CREATE TABLE t (id INTEGER PRIMARY KEY, value text)',
    `WITH n AS (SELECT 1 AS id UNION ALL SELECT id + 1 FROM n WHERE id < 30)
      INSERT INTO t SELECT id, printf('%01000000d', id) FROM n`,
  ])
  try {
    const { pageSize } = tab()
    expect(pageSize).toBeLessThan(50)
    const ids: unknown[] = []
    for (let page = 0; page * pageSize < 30; page++) {
      store().setPage(page)
      ids.push(...(await loaded()).rows.map(([id]) => id))
    }
    expect(ids).toEqual(Array.from({ length: 30 }, (_, n) => n + 1))
    expect(50 % pageSize).toBe(0)
  } finally {
    await server.close()
  }
})
