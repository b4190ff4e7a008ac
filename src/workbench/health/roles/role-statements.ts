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
  login: false,
  superuser: false,
  createdb: false,
  createrole: false,
  inherit: true,
  replication: false,
  bypassrls: false,
  connLimit: -1,
  validUntil: null,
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

/**
 * The staged changes, by `privKey`. Each knows its relation and only what was clicked, so that it is applied
 * whatever the grid shows by then, and nothing else with it.
 */
export type StagedPrivileges = ReadonlyMap<string, StagedRelation>

interface StagedRelation {
  readonly relation: PrivilegeRow
  readonly changes: ReadonlyMap<string, boolean> // by privilege; true grants it
}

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

/** Stages a right to be granted or revoked, or takes that back where the role is to keep what it holds. */
export function stagePrivilege(
  staged: StagedPrivileges,
  relation: PrivilegeRow,
  privilege: string,
  isOn: boolean,
): StagedPrivileges {
  const changes = new Map(staged.get(privKey(relation))?.changes).set(privilege, isOn)
  const next = new Map(staged).set(privKey(relation), { relation, changes })
  return unfulfilled(next, [relation])
}

/** Leaves out the changes that these newly read relations show already. */
export function unfulfilled(
  staged: StagedPrivileges,
  relations: readonly PrivilegeRow[],
): StagedPrivileges {
  const left = new Map(staged)
  for (const relation of relations) {
    const changes = [...(staged.get(privKey(relation))?.changes ?? [])].filter(
      ([privilege, isOn]) => relation.privileges.includes(privilege) !== isOn,
    )
    if (changes.length > 0) left.set(privKey(relation), { relation, changes: new Map(changes) })
    else left.delete(privKey(relation))
  }
  return left
}

export function privilegeStatements(role: string, staged: StagedPrivileges): RoleStatement[] {
  return [...staged.values()].flatMap(({ relation, changes }) => {
    const list = (isOn: boolean) =>
      TABLE_PRIVILEGES.filter((privilege) => changes.get(privilege) === isOn).join(', ')
    const [revoked, granted] = [list(false), list(true)]
    const target = `TABLE ${q(relation.schema)}.${q(relation.table)}`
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
