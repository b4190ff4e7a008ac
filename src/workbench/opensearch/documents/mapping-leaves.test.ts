/*
 * Builds a small mapping, flattens it to leaves, then picks columns and sort paths from these.
 */
import { expect, test } from 'vitest'
import type { OsMappingNode } from '../../../shared/opensearch/records'
import { mappingLeafFields, pickDefaultColumns, sortPath } from './mapping-leaves'

const node = (name: string, type: string, more: Partial<OsMappingNode> = {}): OsMappingNode => ({
  name,
  type,
  children: [],
  ...more,
})

test('fields with words come first as columns, and texts are sorted by their keyword', () => {
  // This makes ten leaves, two more than DEFAULT_COLUMNS, so the three with words move to the
  // front and n5 and n6 drop out.
  const leaves = mappingLeafFields([
    ...Array.from({ length: 7 }, (_, n) => node(`n${n}`, 'long')),
    node('user', 'object', { children: [node('name', 'keyword')] }),
    node('msg', 'text', { multiFields: [{ name: 'raw', type: 'keyword' }] }),
    node('note', 'text', { conflicts: ['text', 'keyword'] }),
  ])
  expect(pickDefaultColumns(leaves)).toEqual(
    ['user.name', 'msg', 'note'].concat(['n0', 'n1', 'n2', 'n3', 'n4']),
  )
  const sortOf = (path: string) =>
    sortPath(
      leaves.find((leaf) => leaf.path === path),
      path,
    )
  // A text without a keyword field gives null, while a path without a leaf is returned as it is.
  expect(['user.name', 'msg', 'note', 'unmapped'].map(sortOf)).toEqual(
    ['user.name', 'msg.raw', null].concat('unmapped'),
  )
})
