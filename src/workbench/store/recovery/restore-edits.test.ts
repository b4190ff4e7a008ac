/*
 * Takes staged edits of a SQLite table through the recovery journal and back, then commits them.
 * The journal is caught in memory as text, parsed and handed to restoreEdits, and the result
 * replaces what the store had staged. So the rows at the end come from the restored edits alone.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openTable } from '../../../../tests/support/table-server'
import { RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import { restoreEdits } from './restore-edits'

afterEach(() => vi.unstubAllGlobals())

test('every kind of edit comes back from the journal as it was staged', async () => {
  const { server, store, tab, edit, edits, commit } = await openTable('sqlite', [
    'CREATE TABLE t (id int PRIMARY KEY, a text, b)',
    `INSERT INTO t VALUES (1, 'one', 1), (2, 'two', 2), (3, 'three', 3)`,
  ])
  try {
    edit(0, 'a', null)
    edit(0, 'b', '5')
    store().deleteRow(1)
    await store().duplicateRow(2)
    store().updatePendingInsert(edits()[3]!.id, 'id', '4')
    const { useSession } = await import('../use-session')
    const { installRecoveryJournal, flushRecoveryJournal } = await import('./recovery-journal')
    let written: unknown
    const stop = installRecoveryJournal(useSession, {
      save() {},
      flush: async (sent) => (written = sent) !== null,
    })
    await flushRecoveryJournal()
    stop()

    const journal = RecoveryJournal.parse(JSON.parse(String(written)))
    const { byTab } = restoreEdits(journal, store().tabs, store().connectionGen, 100)
    const restored = byTab.get(tab().id)!
    // Restored edits get a fresh id, and toEqual takes an undefined field for an absent one.
    const fromEarlierRun = { id: expect.any(String), reading: undefined }
    expect(restored).toEqual(edits().map((staged) => ({ ...staged, ...fromEarlierRun })))

    useSession.setState({ pendingEditsByTab: byTab })
    expect(await commit()).toBeUndefined()
    // concat_ws skips null, so the first row, whose a was set to null, reads '1 5 integer'.
    const rows = `SELECT concat_ws(' ', id, a, b, typeof(b)) FROM t ORDER BY id`
    expect(await server.elsewhere(rows)).toEqual([
      '1 5 integer',
      '3 three 3 integer',
      '4 three 3 integer',
    ])
  } finally {
    await server.close()
  }
})
