/*
 * Each group of names must give one and the same answer; ' logs' fails for its outer blank before
 * the test for wildcards and inner blanks is reached.
 */
import { expect, test } from 'vitest'
import { osSingleIndexNameError } from './single-index-name'

test.each([
  [undefined, ['logs', 'Logs', '.kibana', 'my_index']],
  ['index name must be a single concrete name', ['', ' logs', 'all', 'ALL']],
  [
    'index name must be a single concrete name (no wildcards or lists)',
    ['logs-*', 'a,b', 'a b', 'a%20', 'a/b', '*'],
  ],
  ['index name must not start with "_", "-" or "+"', ['_all', '-x', '+x', '.', '..']],
])('%s', (error, names) => {
  expect(names.map(osSingleIndexNameError)).toEqual(names.map(() => error))
})
