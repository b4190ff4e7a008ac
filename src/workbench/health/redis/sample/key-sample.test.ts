/*
 * Checks the calculations behind the key sample without a server or a screen: findings on big
 * keys, the prefix tree and its patterns, the layout of the treemap, and the reading of use
 * counters. Samples are built by small helpers, and the server's replies are played by plain
 * functions that return a counter, return null or throw.
 */
import { expect, test } from 'vitest'
import type { RedisAnalyzeSample } from '../../../../shared/redis/records'
import { bigKeysResult } from './big-keys'
import { prefixPattern, prefixTree, type PrefixNode } from './prefix-tree'
import { readKeyUses } from './read-key-uses'
import { squarify } from './squarify'

/**
 * One byte by default, so that the sizes in a prefix tree equal its counts. Null means that the
 * size is not known.
 */
const sample = (key: string, bytes: number | null = 1): RedisAnalyzeSample => ({
  key,
  bytes,
  type: 'string',
  ttlMs: null,
})
const samples = (count: number) => Array.from({ length: count }, (_, n) => sample(`key:${n}`))

test('big keys, and the command that removes exactly this one', () => {
  // The first two sizes sit exactly on the limits of 50 MiB and 1 MiB, which shows that both are
  // inclusive. The key without a size must give no finding.
  const keys = [sample('a"\u0007', 50 * 1024 ** 2), sample('\0\\xff', 1024 ** 2), sample('c', null)]
  const { status, findings } = bigKeysResult(keys, 3)
  expect([status, ...findings.map((finding) => finding.status)]).toEqual(['crit', 'crit', 'warn'])
  // The note continues with " frees the memory", so the part before it is the bare command.
  expect(findings.map(({ action }) => action?.note?.split(' frees')[0])).toEqual([
    'UNLINK "a\\"\\x07"',
    undefined, // no text names it
  ])
})

test('prefixes add up to three levels deep, and lead to a pattern for their keys alone', () => {
  // The second key has four prefixes, of which the tree keeps three. The last key starts with the
  // delimiter, so its first prefix is empty and shows up as " 1" below.
  const keys = ['plain', 'a:b:c:d:e', 'a:x', 'w*[1]:2', ':y:z']
  const tree = prefixTree([...keys.map((key) => sample(key)), sample('a:unsized', null)])
  const paths = (node: PrefixNode): string[] =>
    node.children.flatMap((child) => [`${child.path} ${child.count}`, ...paths(child)])
  expect(paths(tree)).toEqual([
    ...['a 2', 'a:b 1', 'a:b:c 1', '(no prefix) 1', 'w*[1] 1', ' 1', ':y 1'],
  ])
  expect(['a:b', 'w*[1]', '(no prefix)', '\0\\xff'].map(prefixPattern)).toEqual([
    ...['a:b:*', 'w\\*\\[1\\]:*', null, null],
  ])
})

// Each place is x, y, width, height. A value of 0 gets no rectangle, and the larger value comes
// first: 3 of 4 takes 750 of the 1,000.
test.each([
  [[], []],
  [[0, 5], [[0, 0, 1000, 1000]]],
  [
    [1, 3],
    [
      [0, 0, 750, 1000],
      [750, 0, 250, 1000],
    ],
  ],
  [
    [1, 1],
    [
      [0, 0, 1000, 500],
      [0, 500, 1000, 500],
    ],
  ],
])('the areas of %j fill a square', (values, places) => {
  const placed = squarify(values, (value) => value, 1000, 1000)
  expect(placed.map(({ x, y, width, height }) => [x, y, width, height])).toEqual(places)
})

// The fourth value is the number of keys asked. From 900 keys each third is picked, which includes
// key:3; without LFU the reading ends after the first batch of 25.
test.each([
  [
    'the hottest',
    900,
    (key: string) => (key === 'key:3' ? 200 : 199),
    300,
    'Hottest: key:3',
    'warn',
  ],
  ['without LFU', 500, () => refuse('ERR An LFU maxmemory policy'), 25, 'LFU is off', 'unknown'],
  ['refused', 30, () => refuse('NOPERM no permissions'), 30, 'needs permission', 'unknown'],
  ['deleted meanwhile', 2, () => null, 2, 'No data', 'unknown'],
])('uses of keys: %s', async (_name, count, reply, asked, summary, status) => {
  const keys: string[] = []
  const ask = async (key: string) => {
    keys.push(key)
    return reply(key)
  }
  let last
  for await (const progress of readKeyUses(samples(count), ask)) last = progress
  expect(last).toMatchObject({ result: { summary, status } })
  // Must hold for an early end too, or the progress would seem to stop halfway.
  expect(last?.done).toBe(last?.total)
  expect(keys).toHaveLength(asked)
})

/**
 * Called inside the async `ask`, so the throw becomes a rejected promise, like a refusal from the
 * server.
 */
function refuse(message: string): never {
  throw new Error(message)
}
