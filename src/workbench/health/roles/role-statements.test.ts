/*
 * Pins the exact SQL and the order of the statements that create or alter a role and change its
 * table rights. No server is involved: drafts are built from the default attributes, and clicks
 * are replayed through `stagePrivilege` before the statements are compared as text.
 */
import { expect, test } from 'vitest'
import {
  alterRoleStatements,
  createRoleStatements,
  DEFAULT_ROLE_ATTRS,
  privilegeStatements,
  stagePrivilege,
  unfulfilled,
  type RoleDraft,
} from './role-statements'

/**
 * `attrs` is written last and would replace one given in `change`, so attributes go in the second
 * argument.
 */
const role = (change: Partial<RoleDraft> = {}, attrs = {}): RoleDraft => ({
  name: 'ann',
  memberOf: [],
  password: null,
  ...change,
  attrs: { ...DEFAULT_ROLE_ATTRS, ...attrs },
})
const sql = (statements: readonly { sql: string }[]) => statements.map(({ sql }) => sql)

test('a new role with everything', () => {
  const draft = role(
    { name: ' o"hara ', memberOf: ['team', 'a b'], password: "it's\\" },
    { login: true, createdb: true, inherit: false, connLimit: 0, validUntil: '2030-01-31' },
  )
  // The name is trimmed and its inner quote doubled. Apart from the login clause, only attributes
  // that differ from the defaults are written, which is why there is no NOSUPERUSER.
  const [create, ...grants] = createRoleStatements(draft)
  const clauses = `CREATEDB NOINHERIT LOGIN CONNECTION LIMIT 0 VALID UNTIL '2030-01-31'`
  const head = `CREATE ROLE "o""hara" WITH ${clauses} PASSWORD`
  // The password it's\ gets its quote and its backslash doubled and an E in front. The form for
  // display has asterisks instead.
  expect(create).toEqual({ sql: `${head} E'it''s\\\\'`, display: `${head} '********'` })
  expect(sql(grants)).toEqual(['GRANT "team" TO "o""hara"', 'GRANT "a b" TO "o""hara"'])
  expect(() => createRoleStatements(role({ name: ' ' }))).toThrow('A role needs a name.')
})

// Each row gives the loaded role, the draft and the expected SQL. In the last one "b" is in both
// lists and so is not mentioned.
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

test('only what was clicked is revoked and granted, whatever was read since', () => {
  const relation = (table: string, privileges: string[]) => ({
    schema: 'public',
    table,
    kind: 'r',
    privileges,
  })
  const orders = relation('orders', ['SELECT', 'DELETE'])
  // The orders table has no TRIGGER right, so switching it on and off again leaves nothing staged
  // for it.
  const clicked = [
    ['DELETE', false],
    ['INSERT', true],
    ['TRIGGER', true],
    ['TRIGGER', false], // taken back
  ] as const
  const staged = clicked.reduce(
    (staged, [privilege, isOn]) => stagePrivilege(staged, orders, privilege, isOn),
    stagePrivilege(new Map(), relation('bills', ['SELECT']), 'SELECT', false),
  )
  // A map keeps the order of insertion, so the bills table, staged first, comes first.
  const [ofBills, ...ofOrders] = sql(privilegeStatements('ann', staged))
  expect(ofBills).toBe('REVOKE SELECT ON TABLE "public"."bills" FROM "ann"')
  expect(ofOrders).toEqual([
    'REVOKE DELETE ON TABLE "public"."orders" FROM "ann"',
    'GRANT INSERT ON TABLE "public"."orders" TO "ann"',
  ])

  // Meanwhile a colleague took two rights away, one of which was to be kept.
  expect(sql(privilegeStatements('ann', unfulfilled(staged, [relation('orders', [])])))).toEqual([
    ofBills,
    'GRANT INSERT ON TABLE "public"."orders" TO "ann"',
  ])
})
