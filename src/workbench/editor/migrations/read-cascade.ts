// What would DROP … CASCADE take along? Only PostgreSQL's catalog knows, so it is asked. The answer is the list
// that the server itself sends as a notice once it is too late.

import { ipc } from '../../base/ipc'
import type { KnownTables } from './known-tables'
import type { DdlStatement } from './parse-ddl'
import { quotedTableName } from './table-context'
import type { RelationName } from './token-reader'

/** What is named to be dropped. */
export interface CascadeStart {
  readonly kind: 'relation' | 'column' | 'constraint' | 'type' | 'schema' | 'function' | 'extension'
  readonly name: string // as PostgreSQL looks it up; of a function: its oid
  readonly part?: string // the column or the constraint of the relation
}

/** What CASCADE drops besides, in the server's words, such as "view totals". */
export interface Cascade {
  readonly objects: readonly string[]
  readonly isCut: boolean // there are more than a result may hold
}

/**
 * Returns what the statement drops with CASCADE, as far as it is read here. Empty as well when a name without its
 * schema may mean several objects: the search path of the user's session is not that of the one which is asked.
 */
export function cascadeStarts(
  code: string,
  ddl: DdlStatement | undefined,
  known: KnownTables,
): CascadeStart[] {
  const isUnclear = ({ schema, name }: RelationName) =>
    schema === undefined && known.schemasOf(name).length > 1
  const fullName = (named: RelationName) =>
    quotedTableName({ ...named, schema: named.schema ?? known.schemasOf(named.name)[0] })
  switch (ddl?.kind) {
    case 'drop': {
      if (!ddl.cascade || ddl.what === 'database') return []
      if (ddl.what === 'schema') {
        return ddl.names.map((name) => ({ kind: 'schema', name: quotedTableName(name) }))
      }
      if (ddl.names.some(isUnclear)) return []
      return ddl.names.map((name) => ({ kind: 'relation', name: fullName(name) }))
    }
    case 'typeChange':
      if (ddl.does !== 'drop' || isUnclear(ddl.type)) return []
      return [{ kind: 'type', name: fullName(ddl.type) }]
    case 'alterTable': {
      if (isUnclear(ddl.table)) return []
      const name = fullName(ddl.table)
      return ddl.actions.flatMap((action): CascadeStart[] => {
        if (!/\bcascade\b/i.test(code.slice(action.start, action.end))) return []
        if (action.kind === 'dropColumn') return [{ kind: 'column', name, part: action.column }]
        if (action.kind !== 'dropConstraint') return []
        return [{ kind: 'constraint', name, part: action.name }]
      })
    }
    default:
      return []
  }
}

/** Undefined when the server does not answer. */
export async function readCascade(starts: readonly CascadeStart[]): Promise<Cascade | undefined> {
  try {
    const { rows, truncated } = await ipc.query.sideband(CASCADE_SQL, cascadeParams(starts), {
      timeoutMs: 5_000,
    })
    return { objects: rows.map(([object]) => String(object)), isCut: truncated === true }
  } catch {
    return undefined // an extra, which the question does without
  }
}

export function cascadeParams(starts: readonly CascadeStart[]) {
  return [
    starts.map(({ kind }) => kind),
    starts.map(({ name }) => name),
    starts.map(({ part }) => part ?? null),
  ]
}

// Follows the dependencies as the server does. Whatever is a part of something that goes (deptype other than n) goes
// unmentioned. Whatever is a part of something else, as its rule is of a view, takes the whole with it.
export const CASCADE_SQL = `\
WITH RECURSIVE named AS (
  SELECT
    CASE kind WHEN 'constraint' THEN 'pg_constraint' WHEN 'type' THEN 'pg_type'
      WHEN 'schema' THEN 'pg_namespace' WHEN 'function' THEN 'pg_proc'
      WHEN 'extension' THEN 'pg_extension' ELSE 'pg_class' END::regclass::oid AS classid,
    CASE kind
      WHEN 'constraint' THEN
        (SELECT oid FROM pg_constraint WHERE conrelid = to_regclass(name) AND conname = part)
      WHEN 'type' THEN to_regtype(name)::oid
      WHEN 'schema' THEN to_regnamespace(name)::oid
      WHEN 'function' THEN name::oid
      WHEN 'extension' THEN (SELECT oid FROM pg_extension WHERE extname = name)
      ELSE to_regclass(name)::oid END AS objid,
    CASE kind
      WHEN 'column' THEN
        (SELECT attnum::int FROM pg_attribute WHERE attrelid = to_regclass(name) AND attname = part)
      ELSE 0 END AS objsubid
  FROM unnest($1::text[], $2::text[], $3::text[]) AS start(kind, name, part)
  UNION ALL -- the same column of the tables that inherit it
  SELECT 'pg_class'::regclass, heir.attrelid, heir.attnum
  FROM named
  JOIN pg_inherits i ON named.objsubid > 0 AND i.inhparent = named.objid
  JOIN pg_attribute own ON own.attrelid = named.objid AND own.attnum = named.objsubid
  JOIN pg_attribute heir ON heir.attrelid = i.inhrelid AND heir.attname = own.attname
    AND NOT heir.attislocal AND heir.attinhcount = 1
), gone AS (
  SELECT classid, objid, objsubid, true AS is_part FROM named
  UNION
  SELECT next.* FROM gone
  JOIN pg_depend d ON d.refclassid = gone.classid AND d.refobjid = gone.objid
    AND (gone.objsubid = 0 OR d.refobjsubid = gone.objsubid) AND d.deptype <> 'p'
  CROSS JOIN LATERAL (
    SELECT d.classid, d.objid, d.objsubid, d.deptype <> 'n'
    UNION ALL
    SELECT whole.refclassid, whole.refobjid, whole.refobjsubid, false
    FROM pg_depend whole
    WHERE whole.classid = d.classid AND whole.objid = d.objid AND whole.objsubid = d.objsubid
      AND whole.deptype IN ('i', 'e')
  ) next
)
SELECT pg_describe_object(classid, objid, objsubid)
FROM gone
WHERE objsubid = 0 OR NOT EXISTS (
  SELECT FROM gone whole
  WHERE whole.classid = gone.classid AND whole.objid = gone.objid AND whole.objsubid = 0
)
GROUP BY classid, objid, objsubid
HAVING NOT bool_or(is_part)
ORDER BY 1`
