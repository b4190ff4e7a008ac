import { expect, test } from 'vitest'
import type { ColumnMeta } from '../results/query-result'
import { withSourceNames } from './source-names-in-sql'

test.each([
  'SELECT id, u.password AS p FROM users u',
  'SELECT "password" "p", id FROM users',
  'WITH x AS (SELECT `password`\n  p FROM users) SELECT p, id FROM x',
])('%s', (sql) => {
  const columns: ColumnMeta[] = ['id', 'p'].map((name) => ({
    ...{ name, dataTypeID: 0, dataTypeName: 'String' },
  }))
  const [id, p] = withSourceNames(sql, { columns }).columns
  expect([id?.sourceName, p?.sourceName]).toEqual([undefined, 'password'])
})
