import { expect, test } from 'vitest'
import { EMPTY_TREE, growTree, keyRows, type KeyTree } from './key-tree'

/** Returns the rows of the tree, and checks that they are the same when the keys come in two pages. */
const rowsOf = (keys: readonly string[], toggledPaths: readonly string[] = []) => {
  const metas = keys.map((key) => ({ key, type: 'string', ttlMs: null, sizeBytes: null }) as const)
  const whole = shownRows(growTree(EMPTY_TREE, metas), toggledPaths)
  for (let cut = 1; cut < keys.length; cut++) {
    const first = growTree(EMPTY_TREE, metas.slice(0, cut))
    shownRows(first, toggledPaths) // splits the open namespaces, as the sidebar does between two pages
    expect(shownRows(growTree(first, metas), toggledPaths)).toEqual(whole)
  }
  return whole
}

function shownRows({ firstLevel }: KeyTree, toggledPaths: readonly string[]) {
  return keyRows(firstLevel, new Set(toggledPaths)).map(
    ({ depth, expanded, node: { token, meta, keyCount } }) =>
      `${'  '.repeat(depth)}${token || '""'}${meta ? ' key' : ''} ${keyCount}${expanded ? ' open' : ''}`,
  )
}

test('a key may be a namespace too, and any piece of it may be empty', () => {
  expect(rowsOf(['user:10', 'user:2:name', 'user:1', 'user', 'Admin', '', ':x', 'a::b'])).toEqual([
    '"" key 2 open',
    '  x key 1',
    'a 1 open',
    '  "" 1',
    'Admin key 1',
    'user key 4 open',
    '  1 key 1',
    '  2 1',
    '  10 key 1',
  ])
})

test('only the first level is open by itself', () => {
  const keys = ['a:b:c', 'd:e']
  expect(rowsOf(keys, ['a:b'])).toEqual([
    'a 1 open',
    '  b 1 open',
    '    c key 1',
    'd 1 open',
    '  e key 1',
  ])
  expect(rowsOf(keys, ['a', 'd'])).toEqual(['a 1', 'd 1'])
})
