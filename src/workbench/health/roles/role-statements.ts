// The statements that make, change or drop a role, in the order in which they run. Each also has a form to be
// shown, in which a password is hidden.

import { doubleQuoted as q } from '../../../shared/sql/double-quoted'

export interface RoleAttrs {
  readonly login: boolean
  readonly superuser: boolean
  readonly createdb: boolean
  readonly createrole: boolean
  readonly inherit: boolean
  readonly replication: boolean
  readonly bypassrls: boolean
  readonly connLimit: number // -1: no limit
  readonly validUntil: string | null // as the server writes it
}

export type RoleFlag = Exclude<keyof RoleAttrs, 'connLimit' | 'validUntil'>

export const DEFAULT_ROLE_ATTRS: RoleAttrs = {
  ...{ login: false, superuser: false, createdb: false, createrole: false, inherit: true },
  ...{ replication: false, bypassrls: false, connLimit: -1, validUntil: null },
}

export interface RoleDraft {
  readonly name: string
  readonly attrs: RoleAttrs
  readonly memberOf: readonly string[]
  readonly password: string | null // null leaves it as it is
}

export interface RoleStatement {
  readonly sql: string
  readonly display: string
}

export interface PrivilegeRow {
  readonly schema: string
  readonly table: string
  readonly kind: string // as pg_class says it: r, p, v, m or f
  readonly privileges: readonly string[]
}

/** What a role is to hold on a relation, by `privKey`. */
export type StagedPrivileges = ReadonlyMap<string, ReadonlySet<string>>

export const TABLE_PRIVILEGES = [
  ...['SELECT', 'INSERT', 'UPDATE', 'DELETE', 'TRUNCATE', 'REFERENCES', 'TRIGGER'],
] as const

// In the order in which their clauses are written.
const FLAGS: readonly [flag: RoleFlag, keyword: string][] = [
  ['superuser', 'SUPERUSER'],
  ['createdb', 'CREATEDB'],
  ['createrole', 'CREATEROLE'],
  ['inherit', 'INHERIT'],
  ['login', 'LOGIN'],
  ['replication', 'REPLICATION'],
  ['bypassrls', 'BYPASSRLS'],
]

export function applicablePrivileges(kind: string): readonly string[] {
  if (kind === 'r' || kind === 'p') return TABLE_PRIVILEGES
  const onRows = ['SELECT', 'INSERT', 'UPDATE', 'DELETE']
  return kind === 'f' ? onRows : [...onRows, 'TRIGGER']
}

export function privKey({ schema, table }: Pick<PrivilegeRow, 'schema' | 'table'>): string {
  return `${schema}\0${table}`
}

export function createRoleStatements(draft: RoleDraft): RoleStatement[] {
  const name = nameOf(draft)
  const clauses = attrClauses(draft.attrs, DEFAULT_ROLE_ATTRS)
  const login = draft.attrs.login ? 'LOGIN' : 'NOLOGIN'
  if (!clauses.includes(login)) clauses.unshift(login)
  return [
    ...withClauses(`CREATE ROLE ${q(name)}`, clauses, draft.password),
    ...draft.memberOf.map((group) => plain(`GRANT ${q(group)} TO ${q(name)}`)),
  ]
}

export function alterRoleStatements(loaded: RoleDraft, draft: RoleDraft): RoleStatement[] {
  const name = nameOf(draft)
  const clauses = attrClauses(draft.attrs, loaded.attrs)
  const [before, after] = [loaded.memberOf, draft.memberOf]
  return [
    ...(name === loaded.name ? [] : [plain(`ALTER ROLE ${q(loaded.name)} RENAME TO ${q(name)}`)]),
    ...withClauses(`ALTER ROLE ${q(name)}`, clauses, draft.password),
    ...after
      .filter((group) => !before.includes(group))
      .map((group) => plain(`GRANT ${q(group)} TO ${q(name)}`)),
    ...before
      .filter((group) => !after.includes(group))
      .map((group) => plain(`REVOKE ${q(group)} FROM ${q(name)}`)),
  ]
}

export function dropRoleStatements(name: string): RoleStatement[] {
  return [plain(`DROP ROLE ${q(name)}`)]
}

/** Grants and revokes what was staged on the loaded relations. What the role holds on others is unknown. */
export function privilegeStatements(
  role: string,
  loaded: readonly PrivilegeRow[],
  staged: StagedPrivileges,
): RoleStatement[] {
  return loaded.flatMap((row) => {
    const wanted = staged.get(privKey(row))
    if (!wanted) return []
    const list = (names: (privilege: string) => boolean) =>
      TABLE_PRIVILEGES.filter(names).join(', ')
    const revoked = list((name) => row.privileges.includes(name) && !wanted.has(name))
    const granted = list((name) => !row.privileges.includes(name) && wanted.has(name))
    const target = `TABLE ${q(row.schema)}.${q(row.table)}`
    return [
      ...(revoked ? [plain(`REVOKE ${revoked} ON ${target} FROM ${q(role)}`)] : []),
      ...(granted ? [plain(`GRANT ${granted} ON ${target} TO ${q(role)}`)] : []),
    ]
  })
}

function attrClauses(next: RoleAttrs, before: RoleAttrs): string[] {
  return [
    ...FLAGS.filter(([flag]) => next[flag] !== before[flag]).map(([flag, keyword]) =>
      next[flag] ? keyword : `NO${keyword}`,
    ),
    ...(next.connLimit === before.connLimit
      ? []
      : [`CONNECTION LIMIT ${Math.trunc(next.connLimit)}`]),
    ...(next.validUntil === before.validUntil
      ? []
      : [`VALID UNTIL ${literal(next.validUntil ?? 'infinity')}`]),
  ]
}

function withClauses(
  head: string,
  clauses: readonly string[],
  password: string | null,
): RoleStatement[] {
  if (clauses.length === 0 && password === null) return []
  const written = (secret: string) =>
    [head, 'WITH', ...clauses, ...(password === null ? [] : [`PASSWORD ${secret}`])].join(' ')
  return [{ sql: written(literal(password ?? '')), display: written(`'********'`) }]
}

function nameOf({ name }: RoleDraft): string {
  if (name.trim() === '') throw new Error('A role needs a name.')
  return name.trim()
}

/** A text literal that is read the same whatever the server's setting for backslashes is. */
function literal(text: string): string {
  const quoted = `'${text.replaceAll('\\', '\\\\').replaceAll("'", "''")}'`
  return text.includes('\\') ? `E${quoted}` : quoted
}

function plain(sql: string): RoleStatement {
  return { sql, display: sql }
}
