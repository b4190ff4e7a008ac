// A conversion such as `price * 100` must not run twice, so nobody may be left with it staged once it is made.
// What a real server answers about a lost commit, tests/table-structure.test.ts asks one.

import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../../tests/support/session-store'
import { errorWithLoss } from '../../../shared/errors/loss'

afterEach(() => vi.unstubAllGlobals())

const columnRow = (type: string) => [
  ...['col', 1, 'price', type, '', null],
  JSON.stringify({ type, nullable: true, value: null }),
]

test.each([
  ['made', 'bigint', 0],
  ['not made', 'numeric', 2],
])(
  'a change that may have run is not sent again before a read has told that it was %s',
  async (_, typeNow, staged) => {
    let type: string | undefined = 'numeric'
    const { session, bridge } = await openSessionStore({
      'query.run': () => {
        if (type === undefined) throw errorWithLoss('No connection', 'dropped')
        return { rows: [columnRow(type)], columns: [], rowCount: 1 }
      },
      'structure.apply': () => {
        type = undefined
        throw errorWithLoss('The worker is gone.', 'dropped')
      },
    })
    await session.getState().connectSaved('a')
    void session.getState().openTable('public', 't')
    const id = session.getState().activeTabId
    const table = { id, schema: 'public', name: 't' }
    const { applyEdits, checkOutcome } = await import('./apply-edits')
    const { editColumn } = await import('./edit-column')
    const { loadStructure, structureTab } = await import('./structure-tabs')
    const { stageEdits } = await import('./stage-edits')
    const { structureEditCount } = await import('../../store/structure/structure-edits')
    const stagedCount = () => {
      const tab = session.getState().tabs.find((tab) => tab.id === id)
      return structureEditCount(tab?.structureEdits)
    }

    await loadStructure(table)
    const { loaded } = structureTab(id)
    const column = loaded?.state === 'loaded' && loaded.structure.columns[0]
    stageEdits(id, (edits) => editColumn(edits, column || expect.fail(), { type: 'bigint' }))
    stageEdits(id, (edits) => editColumn(edits, column || expect.fail(), { using: 'price * 100' }))
    const apply = () =>
      applyEdits(table, { transactional: ['ALTER TABLE t ADD a int'], concurrent: [] })
    await apply()
    const { useUpdateToasts } = await import('../../store/use-update-toasts')
    const told = useUpdateToasts.getState().toasts.map(({ title }) => title)
    expect(told).toEqual(['The change of t ended with an error']) // its tab shows the rows by now
    await apply()
    await checkOutcome(table)
    await apply()
    expect(bridge.calls.filter(({ name }) => name === 'structure.apply')).toHaveLength(1)
    expect(stagedCount()).toBe(2)
    type = typeNow
    await checkOutcome(table)
    expect(stagedCount()).toBe(staged)
  },
)

test('what others have changed since it was read is shown before anything is applied', async () => {
  let type = 'numeric'
  const { session, bridge } = await openSessionStore({
    'query.run': () => ({ rows: [columnRow(type)], columns: [], rowCount: 1 }),
    'structure.apply': () => ({ executed: 1 }),
  })
  await session.getState().connectSaved('a')
  void session.getState().openTable('public', 't')
  const id = session.getState().activeTabId
  const table = { id, schema: 'public', name: 't' }
  const { applyEdits } = await import('./apply-edits')
  const { loadStructure, structureTab } = await import('./structure-tabs')
  const { stageEdits } = await import('./stage-edits')
  await loadStructure(table)
  stageEdits(id, (edits) => ({ ...edits, droppedColumns: ['price'] }))
  const apply = () =>
    applyEdits(table, { transactional: ['ALTER TABLE t ADD a int'], concurrent: [] })
  const applied = () => bridge.calls.filter(({ name }) => name === 'structure.apply').length

  type = 'bigint'
  await apply()
  expect(applied()).toBe(0)
  expect(structureTab(id)).toMatchObject({
    apply: { state: 'failed', message: expect.stringContaining('changed elsewhere') },
    loaded: { structure: { columns: [{ type: 'bigint' }] } },
  })
  await apply()
  expect(applied()).toBe(1)
})
