import { expect, test } from 'vitest'
import { formatSql } from './format-sql'

test.each(['postgres', 'mysql', 'sqlite', 'duckdb', 'clickhouse'] as const)(
  'variables stay variables on %s',
  async (engine) => {
    const formatted = await formatSql("select $a from t where id=:id and :b < :'c'", engine)
    expect(formatted).toBe("SELECT\n  $a\nFROM\n  t\nWHERE\n  id = :id\n  AND :b < :'c'")
  },
)

test('casts, slices and bodies hold no variables', async () => {
  const formatted = await formatSql('select x::int, a[1:n], $f$ :b $f$')
  expect(formatted.split('\n  ')).toEqual(['SELECT', 'x::int,', 'a[1:n],', '$f$ :b $f$'])
})
