import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestStore } from '../../../tests/support/store'
import { SchemaInfo } from '../../shared/schema/schema-info'

let store: ReturnType<typeof openTestStore>

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue()
  store = openTestStore()
})
afterEach(() => {
  store.close()
  vi.restoreAllMocks()
})

test('the newest fifty snapshots are kept, and each can be read and deleted', () => {
  const { snapshots } = store
  const schema = SchemaInfo.parse({ schemas: [{ name: 'app' }], tables: [], columns: [] })
  const save = (name: string) =>
    snapshots.saveSchemaSnapshot({ name, schema, connectionId: null, connectionName: 'Shop' })
  const saved = Array.from({ length: 51 }, (_, index) => save(`${index}`))
  const names = snapshots.listSchemaSnapshots().map(({ name }) => name)
  expect([names.length, names[0], names.at(-1)]).toEqual([50, '50', '1'])
  expect(snapshots.getSchemaSnapshot(saved[0]!.id)).toBeNull()

  const { id } = saved[50]!
  expect(snapshots.listSchemaSnapshots()[0]).toEqual(saved[50])
  expect(snapshots.getSchemaSnapshot(id)).toEqual(schema)
  store.database.prepare("UPDATE schema_snapshots SET schema_json = '{}' WHERE id = ?").run(id)
  expect(snapshots.getSchemaSnapshot(id)).toBeNull()
  snapshots.deleteSchemaSnapshot(id)
  expect(snapshots.listSchemaSnapshots()).toHaveLength(49)
})
