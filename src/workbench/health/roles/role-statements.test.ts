import { expect, test } from 'vitest'
import {
  alterRoleStatements,
  createRoleStatements,
  DEFAULT_ROLE_ATTRS,
  privilegeStatements,
  type RoleDraft,
} from './role-statements'

const role = (change: Partial<RoleDraft> = {}, attrs = {}): RoleDraft => ({
  ...{ name: 'ann', memberOf: [], password: null, ...change },
  attrs: { ...DEFAULT_ROLE_ATTRS, ...attrs },
})
const sql = (statements: readonly { sql: string }[]) => statements.map(({ sql }) => sql)

test('a new role with everything', () => {
  const draft = role(
    { name: ' o"hara ', memberOf: ['team', 'a b'], password: "it's\\" },
    { login: true, createdb: true, inherit: false, connLimit: 0, validUntil: '2030-01-31' },
  )
  const [create, ...grants] = createRoleStatements(draft)
  const clauses = `CREATEDB NOINHERIT LOGIN CONNECTION LIMIT 0 VALID UNTIL '2030-01-31'`
  const head = `CREATE ROLE "o""hara" WITH ${clauses} PASSWORD`
  expect(create).toEqual({ sql: `${head} E'it''s\\\\'`, display: `${head} '********'` })
  expect(sql(grants)).toEqual(['GRANT "team" TO "o""hara"', 'GRANT "a b" TO "o""hara"'])
  expect(() => createRoleStatements(role({ name: ' ' }))).toThrow('A role needs a name.')
})

test.each<[string, RoleDraft, RoleDraft, string[]]>([
  ['nothing', role(), role(), []],
  ['the name', role(), role({ name: 'bea' }), ['ALTER ROLE "ann" RENAME TO "bea"']],
  [
    'an expiry is taken away',
    role({}, { validUntil: '2030-01-31' }),
    role(),
    [`ALTER ROLE "ann" WITH VALID UNTIL 'infinity'`],
  ],
  [
    'the groups',
    role({ memberOf: ['a', 'b'] }),
    role({ memberOf: ['b', 'c'] }),
    ['GRANT "c" TO "ann"', 'REVOKE "a" FROM "ann"'],
  ],
])('a changed role: %s', (_name, loaded, draft, expected) => {
  expect(sql(alterRoleStatements(loaded, draft))).toEqual(expected)
})

test('privileges are taken before others are given, only on the listed relations', () => {
  const orders = { schema: 'public', table: 'orders', kind: 'r', privileges: ['SELECT', 'DELETE'] }
  const staged = new Map([
    ['public\0orders', new Set(['INSERT', 'SELECT', 'UPDATE'])],
    ['public\0hidden', new Set(['SELECT'])],
  ])
  expect(sql(privilegeStatements('ann', [orders], staged))).toEqual([
    'REVOKE DELETE ON TABLE "public"."orders" FROM "ann"',
    'GRANT INSERT, UPDATE ON TABLE "public"."orders" TO "ann"',
  ])
})
