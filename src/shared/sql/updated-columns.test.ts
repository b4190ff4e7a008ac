import { expect, test } from 'vitest'
import { updatedColumns } from './updated-columns'

test.each([
  [
    `UPDATE t SET a = 1, "B ""c""" = b, D = (SELECT max(x) FROM y WHERE z = 1) WHERE e = 2`,
    ['a', 'B "c"', 'd'],
  ],
  [
    `UPDATE t SET (a, b) = (c, d), tags = ARRAY[e, f], list[2] = 3 RETURNING g`,
    ['a', 'b', 'tags', 'list'],
  ],
  [`UPDATE t SET a = b = c FROM other WHERE d`, ['a']],
])('%s', (sql, columns) => {
  expect([...updatedColumns(sql)!]).toEqual(columns)
})
