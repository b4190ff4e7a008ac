// The roles of a PostgreSQL server, and what one of them may do with its tables.

import { ipc } from '../../base/ipc'
import type { QueryResult } from '../../../shared/results/query-result'
import {
  TABLE_PRIVILEGES,
  type PrivilegeRow,
  type RoleAttrs,
  type RoleDraft,
  type StagedPrivileges,
} from './role-statements'

export interface RoleRow {
  readonly name: string
  readonly attrs: RoleAttrs
  readonly memberOf: readonly string[]
  /**
   * The opposite direction of `memberOf`: the roles that belong to this one. `draftOf` leaves it
   * out, so it can be shown but not edited.
   */
  readonly members: readonly string[]
}

/**
 * Caps one answer of the filtered query. A result of exactly 1500 rows may have been cut off,
 * which is why the grid shows its hint from that number on.
 */
export const MOST_RELATIONS = 1500

// Several roles may have granted the same membership.
const membership = (own: string, other: string) => `coalesce((
  SELECT json_agg(DISTINCT o.rolname ORDER BY o.rolname) FROM pg_auth_members m
  JOIN pg_roles o ON o.oid = m.${other} WHERE m.${own} = r.oid), '[]')::text`

/**
 * `parseRoleRows` finds the cells by these column names and aliases, so a renamed one must be
 * changed there too. The two membership lists use the same subquery with the columns swapped:
 * first the groups of the role, then its members.
 */
const LIST_ROLES_SQL = `SELECT rolname, rolsuper, rolinherit, rolcreaterole, rolcreatedb, rolcanlogin,
  rolreplication, rolbypassrls, rolconnlimit, rolvaliduntil::text AS valid_until,
  ${membership('member', 'roleid')} AS member_of, ${membership('roleid', 'member')} AS members
FROM pg_roles r WHERE rolname !~ '^pg_' ORDER BY rolname`

// Only what was granted to the role itself.
const rolePrivilegesSql = (condition: string) => `SELECT n.nspname, c.relname, c.relkind::text,
  coalesce(json_agg(DISTINCT a.privilege_type) FILTER (WHERE a.privilege_type IS NOT NULL), '[]')::text
FROM pg_class c
JOIN pg_namespace n ON n.oid = c.relnamespace
LEFT JOIN LATERAL aclexplode(coalesce(c.relacl, acldefault('r', c.relowner))) a
  ON a.grantee = (SELECT oid FROM pg_roles WHERE rolname = $1)
WHERE c.relkind IN ('r', 'p', 'v', 'm', 'f')
  AND n.nspname !~ '^pg_' AND n.nspname <> 'information_schema'
  AND ${condition}
GROUP BY n.nspname, c.relname, c.relkind ORDER BY n.nspname, c.relname`

const FILTERED_PRIVILEGES_SQL = `${rolePrivilegesSql(
  `($2 = '' OR n.nspname = $2) AND ($3 = '' OR c.relname ILIKE '%' || $3 || '%')`,
)} LIMIT ${MOST_RELATIONS}`

/**
 * Needs no limit, since the list of names bounds it. `$2` is a JSON array of pairs such as
 * [["public","orders"]], and a relation that no longer exists yields no row.
 */
const NAMED_PRIVILEGES_SQL = rolePrivilegesSql(
  `(n.nspname, c.relname) IN (SELECT name->>0, name->>1 FROM json_array_elements($2::json) name)`,
)

/**
 * `$2` holds triples of schema, table and privilege, and a match comes back as text such as
 * "DELETE on public.orders". The query tests what holds at that moment, so it says something about
 * kept rights only after the revokes have run. The joins drop relations that are gone.
 */
const KEPT_RIGHTS_SQL = `SELECT (r->>2) || ' on ' || (r->>0) || '.' || (r->>1)
FROM json_array_elements($2::json) r
JOIN pg_namespace n ON n.nspname = r->>0 JOIN pg_class c ON c.relnamespace = n.oid AND c.relname = r->>1
WHERE has_table_privilege($1, c.oid, r->>2) ORDER BY 1`

export async function readRoles(): Promise<RoleRow[]> {
  return parseRoleRows(await ipc.query.sideband(LIST_ROLES_SQL, [], { timeoutMs: 8_000 }))
}

export async function readPrivileges(
  role: string,
  schema: string,
  filter: string,
): Promise<PrivilegeRow[]> {
  return privilegesFrom(FILTERED_PRIVILEGES_SQL, [role, schema, filter.trim()])
}

/** Reads what the role holds on the relations with staged changes, whichever the grid shows. */
export async function readStagedPrivileges(
  role: string,
  staged: StagedPrivileges,
): Promise<PrivilegeRow[]> {
  if (staged.size === 0) return []
  const names = [...staged.values()].map(({ relation }) => [relation.schema, relation.table])
  return privilegesFrom(NAMED_PRIVILEGES_SQL, [role, JSON.stringify(names)])
}

/** Names the rights that were revoked but that the role keeps, from PUBLIC or from a role that it belongs to. */
export async function readKeptRights(role: string, staged: StagedPrivileges): Promise<string[]> {
  // Only changes set to false are revokes. With DELETE off and INSERT on for public.orders, the
  // list is [["public","orders","DELETE"]].
  const revoked = [...staged.values()].flatMap(({ relation: { schema, table }, changes }) =>
    [...changes].flatMap(([privilege, isOn]) => (isOn ? [] : [[schema, table, privilege]])),
  )
  if (revoked.length === 0) return []
  const params = [role, JSON.stringify(revoked)]
  const { rows } = await ipc.query.sideband(KEPT_RIGHTS_SQL, params, { timeoutMs: 15_000 })
  return rows.map(([right]) => String(right))
}

async function privilegesFrom(sql: string, params: string[]): Promise<PrivilegeRow[]> {
  const { rows } = await ipc.query.sideband(sql, params, { timeoutMs: 15_000 })
  // Cells are taken by position here, so their order must match the select list of
  // `rolePrivilegesSql`. Privileges without a column in the grid, such as MAINTAIN on newer
  // servers, are left out.
  return rows.map(([schemaName, table, kind, privileges]) => ({
    schema: String(schemaName),
    table: String(table),
    kind: String(kind),
    privileges: namesOf(privileges).filter((name) =>
      (TABLE_PRIVILEGES as readonly string[]).includes(name),
    ),
  }))
}

/**
 * The starting point for edits and for the later comparison. Unchanged, it yields no statements,
 * because the null password means that the present one stays.
 */
export function draftOf({ name, attrs, memberOf }: RoleRow): RoleDraft {
  return { name, attrs, memberOf, password: null }
}

function parseRoleRows({ columns, rows }: QueryResult): RoleRow[] {
  return rows.map((row) => {
    // An unknown column name gives index -1 and so undefined, without an error. `isOn` would then
    // quietly read false.
    const cell = (name: string) => row[columns.findIndex((column) => column.name === name)]
    const isOn = (name: string) => cell(name) === true
    // The server can say "no expiry" as NULL or as 'infinity'. Both become null, so they compare
    // as equal in a draft; `attrClauses` writes null back as 'infinity'.
    const validUntil = cell('valid_until')
    return {
      name: String(cell('rolname')),
      attrs: {
        login: isOn('rolcanlogin'),
        superuser: isOn('rolsuper'),
        createdb: isOn('rolcreatedb'),
        createrole: isOn('rolcreaterole'),
        inherit: isOn('rolinherit'),
        replication: isOn('rolreplication'),
        bypassrls: isOn('rolbypassrls'),
        connLimit: Number(cell('rolconnlimit')),
        validUntil: typeof validUntil === 'string' && validUntil !== 'infinity' ? validUntil : null,
      },
      memberOf: namesOf(cell('member_of')),
      members: namesOf(cell('members')),
    }
  })
}

/**
 * The queries cast their JSON lists to text, so a string is parsed first. A value that is not a
 * list counts as no names, while malformed JSON throws.
 */
function namesOf(value: unknown): string[] {
  const names: unknown = typeof value === 'string' ? JSON.parse(value) : value
  return Array.isArray(names) ? names.map(String) : []
}
