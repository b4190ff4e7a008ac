// A conversion such as `price * 100` must not run twice, so nobody may be left with it staged once it is made.

import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const columnRow = (type: string) => [
  ...['col', 1, 'price', type, '', null],
  JSON.stringify({ type, nullable: true, value: null }),
]

test.each([
  ['made', 'bigint', 0],
  ['not made', 'numeric', 2],
])('after a commit whose answer was lost, a change that was %s', async (_, typeNow, staged) => {
  let type = 'numeric'
  const { session } = await openSessionStore({
    'query.run': () => ({ rows: [columnRow(type)], columns: [], rowCount: 1 }),
    'structure.apply': () => {
      type = typeNow
      throw new Error('Connection lost — the statement was not re-run.')
    },
  })
  await session.getState().connectSaved('a')
  void session.getState().openTable('public', 't')
  const id = session.getState().activeTabId
  const table = { id, schema: 'public', name: 't' }
  const { applyEdits } = await import('./apply-edits')
  const { editColumn } = await import('./edit-column')
  const { loadStructure, structureTab } = await import('./structure-tabs')
  const { stageEdits } = await import('./stage-edits')
  const { structureEditCount } = await import('../../store/structure/structure-edits')

  await loadStructure(table)
  const { loaded } = structureTab(id)
  const column = loaded?.state === 'loaded' && loaded.structure.columns[0]
  stageEdits(id, (edits) => editColumn(edits, column || expect.fail(), { type: 'bigint' }))
  stageEdits(id, (edits) => editColumn(edits, column || expect.fail(), { using: 'price * 100' }))
  await applyEdits(table, { transactional: ['ALTER TABLE t ADD a int'], concurrent: [] })
  const tab = session.getState().tabs.find((tab) => tab.id === id)
  expect(structureEditCount(tab?.structureEdits)).toBe(staged)
})
