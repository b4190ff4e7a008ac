// Reads the structure of a PostgreSQL database from its catalogs, one query for each kind of object.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { Row } from '../../shared/results/query-result'
import type {
  IntrospectOpts,
  SchemaColumn,
  SchemaConstraint,
  SchemaInfo,
} from '../../shared/schema/schema-info'
import { readGuarded, type Frame } from './guarded-run'
import type { PostgresSession } from './session'

/**
 * Four attempts allow three looks at the list of locked tables, since the fourth failure is
 * thrown.
 */
const LOCK_TIMEOUT_MS = 500
const LOCK_ATTEMPTS = 4

/**
 * The named tables narrow only the lists of tables, columns, keys, indexes and constraints.
 * Schemas, routines, sequences, types and extensions are still read whole. An empty columnSchemas
 * means that no columns are wanted, while undefined means those of every schema.
 */
export async function introspectPostgres(
  session: PostgresSession,
  { objects = true, columns = true, columnSchemas, tables }: IntrospectOpts = {},
): Promise<SchemaInfo> {
  // A piece of SQL over the alias c, so each query that takes it must call pg_class by that name.
  // Ids 16385 and 16390 give `c.oid = ANY ('{16385,16390}'::oid[])`. When no table is found the
  // array is empty and the condition holds for none.
  const isNamed = tables ? `c.oid = ANY ('{${await oidsOf(session, tables)}}'::oid[])` : 'TRUE'
  return {
    ...(objects ? await readObjects(session, isNamed) : noObjects),
    ...(columns && columnSchemas?.length !== 0
      ? await readUnlockedColumns(session, isNamed, columnSchemas)
      : { columns: [], foreignKeys: [] }),
  }
}

/**
 * Its keys also define the type Objects, so a new kind of object has to be added here as well as
 * in readObjects.
 */
const noObjects = {
  schemas: [],
  tables: [],
  routines: [],
  sequences: [],
  types: [],
  extensions: [],
}

type Objects = Pick<SchemaInfo, keyof typeof noObjects>
/**
 * When columns are not read, indexes and constraints are absent rather than empty, which keeps
 * "not read" apart from "there are none".
 */
type Columns = Pick<
  SchemaInfo,
  'columns' | 'foreignKeys' | 'indexes' | 'constraints' | 'lockedTables'
>

/** Returns the ids of these tables and of those that inherit from them, since a change reaches them too. */
async function oidsOf(session: PostgresSession, tables: string[]): Promise<string> {
  // Names are compared without their schema, so tables of the same name in other schemas are found
  // too. UNION drops repeated ids, so a table that is reached through two parents comes once.
  const { rows } = await session.ask(
    `WITH RECURSIVE named (oid) AS (
       SELECT oid FROM pg_class WHERE relname = ANY ($1::text[]::name[])
       UNION SELECT i.inhrelid FROM pg_inherits i JOIN named ON named.oid = i.inhparent
     ) SELECT oid FROM named`,
    [tables],
  )
  return rows.flat().join()
}

async function readObjects(session: PostgresSession, isNamed: string): Promise<Objects> {
  // Here and below, toItem takes the cells by position and the cast checks nothing. Whoever
  // changes a select list must change the destructuring with it.
  const schemas = listed(
    `SELECT n.nspname FROM pg_namespace n WHERE ${isUserSchema} ORDER BY 1`,
    ([name]) => ({ name }) as SchemaInfo['schemas'][number],
  )
  // An estimate of -1 means that the table was never analyzed, and becomes null. The parent is
  // joined in brackets and only if it is partitioned: a table with two ordinary parents therefore
  // still gives one row, with partitionOf null.
  const tables = listed(
    `SELECT n.nspname, c.relname, c.relkind, NULLIF(c.reltuples, -1)::int8::float8,
       parent_schema.nspname, parent.relname,
       -- Servers before version 10 have no such column.
       CASE WHEN parent.oid IS NOT NULL THEN to_jsonb(c) ->> 'relpartbound' LIKE '%:is_default true%' END
     FROM pg_class c
     JOIN pg_namespace n ON n.oid = c.relnamespace
     LEFT JOIN (pg_inherits i
       JOIN pg_class parent ON parent.oid = i.inhparent AND parent.relkind = 'p'
       JOIN pg_namespace parent_schema ON parent_schema.oid = parent.relnamespace
     ) ON i.inhrelid = c.oid
     WHERE c.relkind IN ('r', 'v', 'm', 'f', 'p') AND ${isUserSchema} AND ${isNamed}
     ORDER BY 1, 2`,
    ([schema, name, kind, rowCountEstimate, parentSchema, parent, isDefault]) =>
      ({
        schema,
        name,
        kind: tableKinds[kind as keyof typeof tableKinds],
        rowCountEstimate,
        partitionOf:
          parent === null
            ? null
            : { schema: parentSchema, name: parent, ...(isDefault === true && { isDefault }) },
      }) as SchemaInfo['tables'][number],
  )
  // Before version 11 the kind of a routine was spread over two flags.
  const routineKind =
    session.serverVersion >= 110_000
      ? 'p.prokind'
      : `CASE WHEN p.proisagg THEN 'a' WHEN p.proiswindow THEN 'w' ELSE 'f' END`
  // Without sight of functions, a query with no rows takes the place of the real one, so the list
  // is still there, only empty. Aggregates are left out, and window functions count as functions.
  // Sorting by the arguments as well gives overloads a fixed order.
  const routines = listed(
    !session.seesFunctions
      ? 'SELECT WHERE false'
      : `SELECT n.nspname, p.proname, ${routineKind}, pg_get_function_identity_arguments(p.oid),
       pg_get_function_result(p.oid), p.oid, p.provolatile = 'v'
     FROM pg_proc p JOIN pg_namespace n ON n.oid = p.pronamespace
     WHERE ${routineKind} IN ('f', 'p', 'w') AND ${isUserSchema} AND ${isOwnObject('pg_proc', 'p')}
     ORDER BY 1, 2, 4`,
    ([schema, name, kind, args, returns, oid, isVolatile]) =>
      ({
        schema,
        name,
        kind: kind === 'p' ? 'procedure' : 'function',
        args: args ?? '',
        returns,
        oid,
        isVolatile,
      }) as SchemaInfo['routines'][number],
  )
  // Sequences behind serial and identity columns are listed too, since only those that an
  // extension brought are left out.
  const sequences = listed(
    `SELECT n.nspname, c.relname
     FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
     WHERE c.relkind = 'S' AND ${isUserSchema} AND ${isOwnObject('pg_class', 'c')}
     ORDER BY 1, 2`,
    ([schema, name]) => ({ schema, name }) as SchemaInfo['sequences'][number],
  )
  // Every table has a composite type of its own, so relkind 'c' is required to keep only those
  // made by CREATE TYPE. The join to pg_class must be a LEFT JOIN, because enums, domains and
  // ranges have no entry there. An enum without labels yields null, which becomes an empty list.
  const types = listed(
    `SELECT n.nspname, t.typname, t.typtype,
       (SELECT json_agg(e.enumlabel ORDER BY e.enumsortorder) FROM pg_enum e WHERE e.enumtypid = t.oid)
     FROM pg_type t
     JOIN pg_namespace n ON n.oid = t.typnamespace
     LEFT JOIN pg_class c ON c.oid = t.typrelid
     WHERE (t.typtype IN ('e', 'd', 'r') OR t.typtype = 'c' AND c.relkind = 'c')
       AND ${isUserSchema} AND ${isOwnObject('pg_type', 't')}
     ORDER BY 1, 2`,
    ([schema, name, kind, labels]) =>
      ({
        schema,
        name,
        kind: typeKinds[kind as keyof typeof typeKinds],
        ...(kind === 'e' && { values: labels ?? [] }),
      }) as SchemaInfo['types'][number],
  )
  // Not limited to user schemas, so an extension installed in pg_catalog, such as plpgsql, is
  // listed as well.
  const extensions = listed(
    `SELECT e.extname, n.nspname, e.extversion
     FROM pg_extension e JOIN pg_namespace n ON n.oid = e.extnamespace
     ORDER BY 1`,
    ([name, schema, version]) => ({ name, schema, version }) as SchemaInfo['extensions'][number],
  )
  return readLists(session, { schemas, tables, routines, sequences, types, extensions })
}

/**
 * To print an expression, the server waits for its table, and with an open ALTER TABLE that can take hours.
 * What cannot be had at once is left out, and its tables are named.
 */
async function readUnlockedColumns(
  session: PostgresSession,
  isNamed: string,
  onlySchemas?: string[],
): Promise<Columns> {
  // Empty at first: the first attempt reads everything, and the locks are looked up only if that
  // fails.
  let locked: Row[] = []
  // Has no condition of its own, and ends by the return or the throw inside.
  for (let attempt = 1; ; attempt++) {
    const lockedOids = locked.map(([oid]) => Number(oid))
    try {
      const columns = await readGuarded(session, { lockTimeoutMs: LOCK_TIMEOUT_MS }, (frame) =>
        readColumns(session, isNamed, onlySchemas, lockedOids, frame),
      )
      // The lock list covers the whole database, so tables in schemas that were not asked for are
      // dropped before any are named.
      const lockedTables = locked
        .filter(([, schema]) => !onlySchemas || onlySchemas.includes(String(schema)))
        .map(([, schema, name]) => ({ schema: String(schema), name: String(name) }))
      return { ...columns, ...(lockedTables.length > 0 && { lockedTables }) }
    } catch (error) {
      // Only a lock that could not be had is worth another attempt. Other errors are thrown at
      // once.
      if (errorInfoOf(error)?.code !== LOCK_NOT_AVAILABLE || attempt === LOCK_ATTEMPTS) throw error
    }
    // Replaces the list of the attempt before, so a table that was released meanwhile is read in
    // full again.
    locked = (await session.ask(LOCKED_TABLES)).rows
  }
}

/**
 * Locked tables keep their columns and foreign keys, which come from the catalogs alone. What they
 * lose is default expressions, indexes and the constraints that are kept as text.
 */
async function readColumns(
  session: PostgresSession,
  isNamed: string,
  onlySchemas: string[] | undefined,
  lockedTables: readonly number[],
  frame: Frame,
): Promise<Columns> {
  // With nothing locked this is `c.oid <> ALL ('{}'::oid[])`, which is true for every table.
  const isFree = `c.oid <> ALL ('{${lockedTables.join()}}'::oid[])`
  const isInSchema = onlySchemas ? 'n.nspname = ANY ($1::text[])' : 'TRUE'
  // Needs the aliases n and c for the schema and the table in each query that uses it.
  const isWanted = `${isUserSchema} AND ${isInSchema} AND ${isNamed}`
  // own_operators finds types outside pg_catalog whose "=" lives in the type's own schema and has
  // the same owner, and passes that schema on to domains over them. made_of follows domains to
  // their base types and arrays to their elements. For a column of type addr[], where addr is
  // composite, it holds addr[] with itself and addr[] with addr. The second pair puts addr[] among
  // row_types, and the column gets isRow.
  const columns = listed(
    `WITH RECURSIVE own_operators (type, schema) AS (
       SELECT o.oprleft, n.nspname
       FROM pg_operator o
       JOIN pg_type t ON t.oid = o.oprleft AND t.typnamespace = o.oprnamespace
       JOIN pg_namespace n ON n.oid = o.oprnamespace
       WHERE o.oprname = '=' AND o.oprright = o.oprleft AND o.oprowner = t.typowner
         AND t.typtype = 'b' AND n.nspname <> 'pg_catalog'
       UNION SELECT d.oid, o.schema FROM pg_type d JOIN own_operators o ON o.type = d.typbasetype
     ), made_of (type, part) AS ( -- the types of columns, with those that their values are made of
       SELECT DISTINCT a.atttypid, a.atttypid
       FROM pg_attribute a
       JOIN pg_class c ON c.oid = a.attrelid
       JOIN pg_namespace n ON n.oid = c.relnamespace
       WHERE a.attnum > 0 AND ${isWanted}
       UNION SELECT m.type, inner_type FROM made_of m JOIN pg_type t ON t.oid = m.part
       CROSS JOIN unnest(ARRAY[t.typbasetype, t.typelem]) AS inner_type WHERE inner_type <> 0
     ), row_types (type) AS ( -- only those that columns have: each table has a type of its own
       SELECT DISTINCT m.type FROM made_of m JOIN pg_type t ON t.oid = m.part WHERE t.typtype = 'c'
     )
     SELECT n.nspname, c.relname, a.attname, format_type(a.atttypid, a.atttypmod), a.attnum,
       array_position(k.conkey, a.attnum), NOT a.attnotnull, a.atthasdef OR a.attidentity <> '',
       CASE WHEN ${isFree} THEN pg_get_expr(d.adbin, d.adrelid) END, a.attidentity,
       -- Servers before version 12 have no such column.
       CASE WHEN a.atthasdef THEN to_jsonb(a) ->> 'attgenerated' END,
       a.attacl IS NOT NULL AND NOT has_table_privilege(c.oid, 'SELECT')
         AND has_column_privilege(c.oid, a.attnum, 'SELECT'),
       CASE WHEN a.attcollation NOT IN (0, ${DEFAULT_COLLATION}) THEN (
         SELECT format('%I.%I', s.nspname, l.collname)
         FROM pg_collation l
         JOIN pg_namespace s ON s.oid = l.collnamespace
         JOIN pg_type t ON t.oid = a.atttypid
         WHERE l.oid = a.attcollation AND l.oid <> t.typcollation) END,
       (SELECT o.schema FROM own_operators o WHERE o.type = a.atttypid),
       a.atttypid IN (SELECT type FROM row_types)
     FROM pg_attribute a
     JOIN pg_class c ON c.oid = a.attrelid
     JOIN pg_namespace n ON n.oid = c.relnamespace
     LEFT JOIN pg_constraint k ON k.conrelid = c.oid AND k.contype = 'p'
     LEFT JOIN pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
     WHERE a.attnum > 0 AND NOT a.attisdropped AND c.relkind IN ('r', 'v', 'm', 'f', 'p')
       AND ${isWanted}
     ORDER BY 1, 2, 5`,
    ([
      schema,
      table,
      name,
      dataType,
      ordinal,
      keyPosition,
      isNullable,
      hasDefault,
      expr,
      ...more
    ]) => {
      // isReadable is true only if the account lacks the right to read the table but has it for
      // this column. The collation is null when it is the default one or that of the type.
      const [identity, generated, isReadable, collation, operatorSchema, isRow] = more
      // keyPosition counts from 1 in the order of the key, not of the table: with a key over
      // columns 3 and 1, column 3 gets 1 and column 1 gets 2. Several properties are added only
      // when they apply, so their absence means no.
      return {
        schema,
        table,
        name,
        dataType,
        ordinal,
        isPrimaryKey: keyPosition !== null,
        ...(keyPosition !== null && { keyPosition }),
        isNullable,
        hasDefault,
        defaultExpr: expr,
        identity: identity === 'a' ? 'always' : identity === 'd' ? 'by default' : null,
        ...(!!generated && { isGenerated: true, isVirtual: generated === 'v' }),
        ...(isReadable === true && { isReadable }),
        ...(collation !== null && { collation }),
        ...(operatorSchema !== null && { operatorSchema }),
        ...(isRow === true && { isRow }),
      } as SchemaInfo['columns'][number]
    },
  )
  // unnest walks both arrays in step, so a key (a, b) that references (x, y) gives two rows, a
  // with x and b with y, under one constraint name. Rows are sorted by the column's place in the
  // table, so the pairs of one key need not be adjacent or in key order.
  const foreignKeys = listed(
    `SELECT n.nspname, c.relname, a.attname, ref_schema.nspname, ref.relname, ref_column.attname,
       k.conname, k.confdeltype, k.confupdtype
     FROM pg_constraint k
     CROSS JOIN unnest(k.conkey, k.confkey) AS pair (attnum, ref_attnum)
     JOIN pg_class c ON c.oid = k.conrelid
     JOIN pg_namespace n ON n.oid = c.relnamespace
     JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum = pair.attnum
     JOIN pg_class ref ON ref.oid = k.confrelid
     JOIN pg_namespace ref_schema ON ref_schema.oid = ref.relnamespace
     JOIN pg_attribute ref_column
       ON ref_column.attrelid = ref.oid AND ref_column.attnum = pair.ref_attnum
     WHERE k.contype = 'f' AND ${isWanted}
     ORDER BY 1, 2, a.attnum`,
    ([schema, table, column, refSchema, refTable, refColumn, constraint, onDelete, onUpdate]) =>
      ({
        schema,
        table,
        column,
        refSchema,
        refTable,
        refColumn,
        constraint,
        onDelete: keyActions[onDelete as keyof typeof keyActions],
        onUpdate: keyActions[onUpdate as keyof typeof keyActions],
      }) as SchemaInfo['foreignKeys'][number],
  )
  // pg_get_indexdef needs the table's lock, so indexes of locked tables are left out whole.
  const indexes = listed(
    `SELECT n.nspname, c.relname, i.relname, pg_get_indexdef(i.oid), x.indisunique, x.indisprimary
     FROM pg_index x
     JOIN pg_class i ON i.oid = x.indexrelid
     JOIN pg_class c ON c.oid = x.indrelid
     JOIN pg_namespace n ON n.oid = c.relnamespace
     WHERE c.relkind IN ('r', 'p', 'm') AND ${isWanted} AND ${isFree}
     ORDER BY 1, 2, 3`,
    ([schema, table, name, definition, unique, primary]) =>
      ({ schema, table, name, definition, unique, primary }) as NonNullable<
        SchemaInfo['indexes']
      >[number],
  )
  // A locked table's definition is null, the comparison with PLAIN_KEY is then null too, and the
  // row drops out. Foreign keys are taken from every kind of table, the others only from ordinary
  // tables that are not partitions. The replacement turns `REFERENCES users(id)` into `REFERENCES
  // public.users(id)`, so the text does not depend on the search path.
  const constraints = listed(
    `SELECT n.nspname, c.relname, k.conname,
       -- The server leaves out the schema of a table in the search path.
       CASE k.contype WHEN 'f' THEN replace(k.definition, concat(' REFERENCES ', k.confrelid::regclass, '('),
         format(' REFERENCES %I.%I(', ref_schema.nspname, ref.relname)) ELSE k.definition END
     FROM (SELECT k.*, CASE WHEN ${isFree} THEN pg_get_constraintdef(k.oid) END AS definition
       FROM pg_constraint k
       JOIN pg_class c ON c.oid = k.conrelid
       WHERE k.contype = 'f' OR k.contype IN ('c', 'p', 'u', 'x') AND c.relkind = 'r' AND NOT c.relispartition
     ) k
     JOIN pg_class c ON c.oid = k.conrelid
     JOIN pg_namespace n ON n.oid = c.relnamespace
     LEFT JOIN pg_class ref ON ref.oid = k.confrelid
     LEFT JOIN pg_namespace ref_schema ON ref_schema.oid = ref.relnamespace
     WHERE ${isWanted} AND k.definition !~ '${PLAIN_KEY}'
     ORDER BY 1, 2, 3`,
    ([schema, table, name, definition]) =>
      ({ schema, table, name, definition }) as SchemaConstraint,
  )
  // $1 occurs in the queries only when schemas were given, so parameters are sent only then. All
  // four queries contain it through isWanted.
  const params = onlySchemas && [onlySchemas]
  const kinds = { columns, foreignKeys, indexes, constraints }
  const lists = await readLists(session, kinds, params, frame)
  // Needs the full list, since one column's mark depends on the others of its table.
  return { ...lists, columns: lists.columns.map(markUnreadable(lists.columns)) }
}

/**
 * Marks the columns that the account may not read. The server names those with a right of their own, and
 * the table's other columns are then unreadable.
 */
function markUnreadable(columns: readonly SchemaColumn[]): (column: SchemaColumn) => SchemaColumn {
  // JSON keeps the two names apart: schema "a.b" with table "c" differs from "a" with "b.c", which
  // a dot between them would not show.
  const tableOf = ({ schema, table }: SchemaColumn) => JSON.stringify([schema, table])
  const partlyReadable = new Set(columns.filter(({ isReadable }) => isReadable).map(tableOf))
  if (partlyReadable.size === 0) return (column) => column
  // The column is spread last, so its own true wins over the false. If only id of users has a
  // right of its own, id stays readable and email becomes unreadable. Tables where no column has
  // such a right are left unmarked.
  return (column) =>
    partlyReadable.has(tableOf(column)) ? { isReadable: false, ...column } : column
}

/** A query for one kind of object, and what becomes of each of its rows. */
interface Listed<Item> {
  readonly sql: string
  readonly toItem: (row: Row) => Item
}

/**
 * Lets the compiler infer Item from toItem, from which readLists derives the type of each list.
 */
function listed<Item>(sql: string, toItem: (row: Row) => Item): Listed<Item> {
  return { sql, toItem }
}

/** Runs the queries in one go: on a distant server, every wait for an answer is felt. */
async function readLists<Items extends object>(
  session: PostgresSession,
  lists: { readonly [Kind in keyof Items]: Listed<Items[Kind]> },
  params?: readonly unknown[],
  frame?: Frame,
): Promise<{ [Kind in keyof Items]: Items[Kind][] }> {
  const kinds = Object.keys(lists) as (keyof Items)[]
  // The same parameters go to every query, so the queries of one call must all use them or all do
  // without.
  const queries = kinds.map((kind) => ({ sql: lists[kind].sql, params, hasServerNames: true }))
  const { outcomes, error } = await session.runAll(queries, frame)
  // Thrown before the outcomes are touched, so a failure in one query gives no partial result.
  if (error !== undefined) throw error
  // Outcomes are matched to kinds by position, in the order in which the queries were sent.
  const read = kinds.map((kind, at) => [kind, outcomes[at]!.rows.map(lists[kind].toItem)])
  return Object.fromEntries(read) as { [Kind in keyof Items]: Items[Kind][] }
}

/**
 * The SQLSTATE with which the server ends a wait that exceeds lock_timeout.
 */
const LOCK_NOT_AVAILABLE = '55P03'

// Finds the locked tables, and those for which somebody waits to lock them, since we would wait behind
// that. The lock may be on an index alone.
const LOCKED_TABLES = `
  SELECT DISTINCT c.oid, n.nspname, c.relname
  FROM pg_locks l
  JOIN pg_database d ON d.oid = l.database AND d.datname = current_database()
  LEFT JOIN pg_index x ON x.indexrelid = l.relation
  JOIN pg_class c ON c.oid = COALESCE(x.indrelid, l.relation)
  JOIN pg_namespace n ON n.oid = c.relnamespace
  WHERE l.mode = 'AccessExclusiveLock'`

const DEFAULT_COLLATION = 100 // its OID on every server

// The keys that the other lists tell whole. Everything else is kept in the server's words, also what a later
// version adds.
const PLAIN_NAME = '("([^"]|"")+"|[^" (),.]+)'
/**
 * Matches `(id, "Order No")` but not `(lower(name))`, since a bare name may not contain brackets.
 * The patterns are put between single quotes in the SQL, so they must not contain one.
 */
const PLAIN_LIST = `\\(${PLAIN_NAME}(, ${PLAIN_NAME})*\\)`
const PLAIN_TARGET = `(${PLAIN_NAME}\\.)?${PLAIN_NAME}${PLAIN_LIST}`
/**
 * May match nothing, as the server does not print NO ACTION. A column list after SET NULL does not
 * fit, so such a key keeps its text.
 */
const PLAIN_ACTIONS = '( ON (UPDATE|DELETE) (CASCADE|RESTRICT|SET NULL|SET DEFAULT))*'
/**
 * Anchored at both ends, so any addition counts: `UNIQUE (email)` is left to the other lists,
 * while `UNIQUE (email) DEFERRABLE` is kept.
 */
const PLAIN_KEY = `^((PRIMARY KEY|UNIQUE) ${PLAIN_LIST}|FOREIGN KEY ${PLAIN_LIST} REFERENCES ${PLAIN_TARGET}${PLAIN_ACTIONS})$`

/**
 * Requires the alias n. Only pg_catalog is matched to its end, while the toast and temporary
 * schemas are matched by how they begin, because numbers follow.
 */
const isUserSchema = `n.nspname <> 'information_schema' AND n.nspname !~ '^pg_(catalog$|toast|temp_)'`

function isOwnObject(catalog: string, alias: string): string {
  // The catalog is compared as well, because an id is unique only within its own catalog.
  return `NOT EXISTS (SELECT FROM pg_depend WHERE classid = '${catalog}'::regclass
    AND objid = ${alias}.oid AND deptype = 'e')` // an extension brought it along
}

/**
 * Must have an entry for each relkind that the query for tables lets through, or the kind would be
 * undefined. The same holds for typeKinds and its query.
 */
const tableKinds = { r: 'table', v: 'view', m: 'matview', f: 'foreign', p: 'partitioned' }
const typeKinds = { e: 'enum', c: 'composite', d: 'domain', r: 'range' }
const keyActions = {
  a: 'NO ACTION',
  r: 'RESTRICT',
  c: 'CASCADE',
  n: 'SET NULL',
  d: 'SET DEFAULT',
}
