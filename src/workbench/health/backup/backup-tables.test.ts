/*
 * Checks on a small made-up schema that partitions are hidden from the choice of tables but are
 * included when their parent is dumped.
 */
import { expect, test } from 'vitest'
import type { SchemaTable } from '../../../shared/schema/schema-info'
import { relationKey } from '../../../shared/schema/relation-key'
import { offeredTables, tablesToDump } from './backup-tables'

const table = (name: string, parent?: string): SchemaTable => ({
  schema: 's',
  name,
  kind: 'table',
  rowCountEstimate: null,
  partitionOf: parent ? { schema: 's', name: parent } : null,
})

test('a partitioned table brings its partitions of all levels along', () => {
  const tables = [table('a'), table('a1', 'a'), table('a1x', 'a1'), table('b'), table('b1', 'b')]
  expect(offeredTables(tables).map(({ name }) => name)).toEqual(['a', 'b'])
  const picked = new Set([relationKey(tables[0]!)])
  // a1x names only a1 as its parent, so it is found only by following more than one level; b1
  // stays out because b was not picked.
  expect(tablesToDump(tables, picked).map(({ table }) => table)).toEqual(['a', 'a1', 'a1x'])
})
