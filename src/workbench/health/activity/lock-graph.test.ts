import { expect, test } from 'vitest'
import { readSession } from './server-session'
import { blockingChain, countWaiting, lockGraph, lockTree } from './lock-graph'

/** `{ 2: '1' }`: session 2 waits for session 1. */
function graphOf(waits: Readonly<Record<number, string>>) {
  return lockGraph(
    Object.entries(waits).map(([pid, blockedBy]) =>
      readSession({ pid: Number(pid), blocked_by: blockedBy }),
    ),
  )
}

function drawn(waits: Readonly<Record<number, string>>): string[] {
  return lockTree(graphOf(waits)).map(({ depth, node }) => '-'.repeat(depth) + String(node.id))
}

test.each<[string, Record<number, string>, string[]]>([
  [
    'a queue is a chain, though the last waits for all',
    { 2: '1', 3: '1,2', 4: '1,2,3' },
    [...['1', '-2', '--3', '---4']],
  ],
  ['who waits for two stands below both', { 3: '1,2' }, ['1', '-3', '2', '-3']],
  ['what waits behind it stands there once', { 3: '1,2', 4: '3' }, ['1', '-3', '--4', '2', '-3']],
  ['a circle begins at one of them and ends before it', { 1: '2', 2: '1' }, ['1', '-2']],
  ['a circle beside a queue is not left out', { 2: '1', 5: '6', 6: '5' }, ['1', '-2', '5', '-6']],
])('%s', (_name, waits, rows) => {
  expect(drawn(waits)).toEqual(rows)
})

test('a long queue is drawn at once', () => {
  const before = (pid: number) => Array.from({ length: pid - 1 }, (_, index) => index + 1).join()
  const waits = Object.fromEntries(
    Array.from({ length: 400 }, (_, index) => [index + 2, before(index + 2)]),
  )
  expect(drawn(waits)).toHaveLength(401)
  expect(countWaiting(graphOf(waits))).toBe(400)
})

test('a chain holds nobody who only waits for the same session', () => {
  const graph = graphOf({ 2: '1', 3: '2', 4: '1' })
  expect([...blockingChain(graph, 2)].sort()).toEqual([1, 2, 3])
  expect([...blockingChain(graph, 1)].sort()).toEqual([1, 2, 3, 4])
  expect(blockingChain(graph, 9).size).toBe(0)
})
