import { expect, test } from 'vitest'
import { withoutServerNames } from './server-operator'

test.each([
  [`"a"::pg_catalog.text OPERATOR(pg_catalog.!~~*) $1`, `"a"::text NOT ILIKE $1`],
  [`"c" OPERATOR("my.own".=) ANY ($1)`, `"c" = ANY ($1)`],
  [`"pg_catalog.a" = 'OPERATOR(pg_catalog.=)'`, `"pg_catalog.a" = 'OPERATOR(pg_catalog.=)'`],
])('%s', (sent, shown) => {
  expect(withoutServerNames(sent)).toBe(shown)
})
