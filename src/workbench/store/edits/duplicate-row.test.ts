import { expect, test } from 'vitest'
import { openTable } from '../../../../tests/support/table-server'

test('what was typed into a copy outlives a failed reading, and is saved with a whole row', async () => {
  const { server, store, bridge, loaded, edits, commit } = await openTable('sqlite', [
    'CREATE TABLE t (id INTEGER PRIMARY KEY, name TEXT, hidden INT)',
    `INSERT INTO t VALUES (1, 'a', 7)`,
  ])
  store().toggleColumnHidden('hidden')
  await loaded()
  const run = bridge.answers['query.run']!
  bridge.answers['query.run'] = () => Promise.reject(new Error('The line is dead.'))
  await expect(store().duplicateRow(0)).rejects.toThrow('The line is dead.')
  expect(edits()).toEqual([]) // nothing is lost with it

  const copying = store().duplicateRow(0)
  store().updatePendingInsert(edits()[0]!.id, 'name', 'typed')
  await expect(copying).rejects.toThrow('The line is dead.')
  expect(await commit()).toContain('could not be read whole')
  expect(edits()).toHaveLength(1)
  bridge.answers['query.run'] = run
  expect(await commit()).toBeUndefined()
  expect(await server.elsewhere(`SELECT name || hidden FROM t WHERE id = 2`)).toEqual(['typed7'])
})
