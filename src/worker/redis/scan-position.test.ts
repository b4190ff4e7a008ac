import { expect, test } from 'vitest'
import { readScanPosition, writeScanPosition } from './scan-position'

const one = ['a:1']
const three = ['a:1', 'b:1', 'd:1']

test.each([
  ['0', one, 0, '0'],
  ['1792', one, 0, '1792'],
  ['b:1|1792', three, 1, '1792'],
  ['c:1|1792', three, 0, '0'], // left the cluster
  ['b:1|1792', one, 0, '0'],
  ['2:1792', three, 2, '1792'], // of an earlier version
  ['7:1792', three, 0, '1792'],
])('%s among %o goes on at node %i with %s', (text, ids, node, cursor) => {
  expect(readScanPosition(text, ids)).toEqual({ node, cursor })
})

test('a position is read as it was written', () => {
  const position = { node: 1, cursor: '1792' }
  expect(readScanPosition(writeScanPosition(position, three), three)).toEqual(position)
})
