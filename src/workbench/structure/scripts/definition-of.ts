// The scripts that make PostgreSQL's other objects again: routines, sequences, types and extensions.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type {
  SchemaExtension,
  SchemaRoutine,
  SchemaSequence,
  SchemaType,
} from '../../../shared/schema/schema-info'
import { catalogText, runForScript } from '../../base/run-catalog-query'
import { collationOf } from './postgres-column-extras'
import { finished, ident, qualified } from './script-names'

/**
 * The oid picks one routine even where overloads share a schema and name. PostgreSQL's
 * pg_get_functiondef writes the whole CREATE OR REPLACE statement, body included, so nothing has
 * to be put together here.
 */
export async function loadRoutineDefinition({ oid }: Pick<SchemaRoutine, 'oid'>): Promise<string> {
  const [row] = await runForScript('SELECT pg_get_functiondef($1::oid)::text', [oid])
  return finished(catalogText(row?.[0]))
}

/** Returns the argument types for DROP. Those in the sidebar's tree may name other types on another session. */
export async function loadRoutineArguments({
  oid,
  name,
}: Pick<SchemaRoutine, 'oid' | 'name'>): Promise<string> {
  // The identity arguments are what the server needs to tell one overload from another, so
  // defaults are left out. The result goes between the parentheses of a DROP statement.
  const [row] = await runForScript('SELECT pg_get_function_identity_arguments($1::oid)', [oid])
  // No row and a null cell both become null, which is how the server answers for an oid that no
  // longer exists. A routine without arguments gives an empty string instead, so the test has to
  // be against null and not for a falsy value.
  const found = row?.[0] ?? null
  if (found === null) throw new Error(`${name} was not found. Refresh the tree.`)
  return catalogText(found)
}

/**
 * Writes out each option even where it equals the server's default, so the script does not depend
 * on what a server would choose for the sequence's type.
 */
export async function loadSequenceDdl({ schema, name }: SchemaSequence): Promise<string> {
  const [row] = await runForScript(
    `SELECT data_type::text, increment_by::text, min_value::text, max_value::text, start_value::text,
       cache_size::text, cycle::text,
       (SELECT relpersistence = 'u' FROM pg_class WHERE oid = format('%I.%I', schemaname, sequencename)::regclass)::text
     FROM pg_sequences WHERE schemaname = $1 AND sequencename = $2`,
    [schema, name],
  )
  if (!row) throw new Error(`sequence ${schema}.${name} not found`)
  // The names follow the order of the SELECT list, so a column added there has to be added here at
  // the same place. The booleans arrive as the words true and false, hence the comparisons with
  // 'true' below.
  const [type, increment, min, max, start, cache, cycle, unlogged] = row.map(catalogText)
  return [
    `CREATE ${unlogged === 'true' ? 'UNLOGGED ' : ''}SEQUENCE ${qualified(schema, name)}`,
    `  AS ${type}`,
    `  INCREMENT BY ${increment}`,
    `  MINVALUE ${min}`,
    `  MAXVALUE ${max}`,
    `  START WITH ${start}`,
    `  CACHE ${cache}`,
    cycle === 'true' ? '  CYCLE;' : '  NO CYCLE;',
  ].join('\n')
}

/**
 * An enum is written from the labels that `type` already carries, without a query. The other kinds
 * ask the server, which looks the type up by schema and name.
 */
export async function loadTypeDdl(type: SchemaType): Promise<string> {
  const { schema, name } = type
  const target = qualified(schema, name)
  // Sends schema as $1 and name as $2 with each query, which is what IS_THIS_TYPE expects. A query
  // passed to it has to use both.
  const ask = (sql: string) => runForScript(sql, [schema, name])
  switch (type.kind) {
    case 'enum': {
      // The labels keep the order of `type.values`. That order matters, since PostgreSQL compares
      // enum values by the position of their labels and not by their text.
      const labels = (type.values ?? []).map(POSTGRES_DIALECT.quoteText)
      return `CREATE TYPE ${target} AS ENUM (${inLines(labels)});`
    }
    case 'composite': {
      // The attributes of a composite type are stored like table columns, under the relation that
      // typrelid points to. Dropped attributes keep their row there and have to be filtered out,
      // and attnum gives the declared order.
      const attributes = await ask(
        `SELECT a.attname, concat_ws(' ', format_type(a.atttypid, a.atttypmod),
           ${collationOf('a.attcollation', 'a.atttypid')})
         FROM pg_attribute a JOIN ${THIS_TYPE} ON a.attrelid = ty.typrelid
         WHERE ${IS_THIS_TYPE} AND a.attnum > 0 AND NOT a.attisdropped
         ORDER BY a.attnum`,
      )
      const lines = attributes.map(
        ([column, of]) => `${ident(catalogText(column))} ${catalogText(of)}`,
      )
      return `CREATE TYPE ${target} AS (${inLines(lines)});`
    }
    case 'range': {
      // The columns of RANGE_OPTIONS match the option names below by position, with the multirange
      // name sixth. If no row comes back, the empty default leaves each option out instead of
      // failing on row[index].
      const [row = []] = await ask(RANGE_OPTIONS)
      const names = ['SUBTYPE', 'SUBTYPE_OPCLASS', 'COLLATION', 'CANONICAL', 'SUBTYPE_DIFF']
      // An option with empty text disappears, because flatMap flattens the empty array away. A
      // range over int with nothing else set keeps just `SUBTYPE = integer`.
      const options = [...names, 'MULTIRANGE_TYPE_NAME'].flatMap((option, index) => {
        const value = catalogText(row[index])
        return value ? `${option} = ${value}` : []
      })
      return `CREATE TYPE ${target} AS RANGE (${inLines(options)});`
    }
    case 'domain':
      return domainDdl(type, ask)
  }
}

/**
 * Needs no query, since name, schema and version are all in the argument. The version is quoted as
 * text, and IF NOT EXISTS makes the statement do nothing where the extension is already installed.
 */
export function extensionDdl({ name, schema, version }: SchemaExtension): string {
  return [
    `CREATE EXTENSION IF NOT EXISTS ${ident(name)}`,
    `  WITH SCHEMA ${ident(schema)}`,
    `  VERSION ${POSTGRES_DIALECT.quoteText(version)};`,
  ].join('\n')
}

/**
 * The queries that insert this join rely on its aliases, `ty` for the type and `n` for its schema.
 * RANGE_OPTIONS reads both constants while the module loads, so they have to stay above it.
 */
const THIS_TYPE = 'pg_type ty JOIN pg_namespace n ON n.oid = ty.typnamespace'
const IS_THIS_TYPE = 'n.nspname = $1 AND ty.typname = $2'

// Each option only where it differs from what the server takes by itself.
const RANGE_OPTIONS = `\
SELECT format_type(r.rngsubtype, NULL),
       (SELECT format('%I.%I', o.nspname, opcname) FROM pg_opclass JOIN pg_namespace o ON o.oid = opcnamespace
         WHERE pg_opclass.oid = r.rngsubopc AND NOT opcdefault),
       (SELECT format('%I.%I', o.nspname, collname) FROM pg_collation JOIN pg_namespace o ON o.oid = collnamespace
         WHERE pg_collation.oid = r.rngcollation
           AND r.rngcollation <> (SELECT typcollation FROM pg_type WHERE oid = r.rngsubtype)),
       NULLIF(r.rngcanonical, 0)::regproc, NULLIF(r.rngsubdiff, 0)::regproc,
       (SELECT format('%I.%I', o.nspname, m.typname) FROM pg_type m JOIN pg_namespace o ON o.oid = m.typnamespace
         WHERE m.oid = (to_jsonb(r) ->> 'rngmultitypid')::oid -- from PostgreSQL 14 on
           AND (m.typnamespace <> ty.typnamespace OR m.typname <> CASE WHEN ty.typname ~ 'range'
             THEN regexp_replace(ty.typname, 'range', 'multirange') ELSE ty.typname || '_multirange' END))
  FROM pg_range r JOIN ${THIS_TYPE} ON ty.oid = r.rngtypid WHERE ${IS_THIS_TYPE}`

/**
 * Makes the domain from two queries, one for its base type, default and NOT NULL, one for its
 * checks. It borrows `ask` from loadTypeDdl, so both queries get the same schema and name.
 */
async function domainDdl(
  { schema, name }: SchemaType,
  ask: (sql: string) => ReturnType<typeof runForScript>,
): Promise<string> {
  // concat_ws skips nulls, so a domain without a collation of its own gets the bare base type with
  // no trailing space.
  const [domain] = await ask(
    `SELECT concat_ws(' ', format_type(ty.typbasetype, ty.typtypmod),
         ${collationOf('ty.typcollation', 'ty.typbasetype')}), ty.typdefault, ty.typnotnull::text
     FROM ${THIS_TYPE} WHERE ${IS_THIS_TYPE}`,
  )
  if (!domain) throw new Error(`domain ${schema}.${name} not found`)
  const [base, defaultExpr, isNotNull] = domain.map(catalogText)
  // Newer servers list NOT NULL among the constraints as well.
  const checks = await ask(
    `SELECT k.conname, pg_get_constraintdef(k.oid)
     FROM pg_constraint k JOIN ${THIS_TYPE} ON ty.oid = k.contypid
     WHERE ${IS_THIS_TYPE} AND k.contype = 'c'
     ORDER BY k.conname`,
  )
  // The server's definition already starts with CHECK and, for a constraint it has not validated,
  // ends with NOT VALID. That ending is what isLater looks for.
  const constraints = checks.map(
    ([check, definition]) => `CONSTRAINT ${ident(catalogText(check))} ${catalogText(definition)}`,
  )
  // CREATE DOMAIN does not accept NOT VALID, so such constraints are added after it.
  const isLater = (constraint: string) => constraint.endsWith(' NOT VALID')
  const target = qualified(schema, name)
  // The statement is closed by the semicolon added in the return, so no line here may carry one.
  // For a domain over int that has one check, the result is the CREATE DOMAIN line followed by one
  // indented CONSTRAINT line.
  const lines = [
    `CREATE DOMAIN ${target} AS ${base}`,
    ...(defaultExpr ? [`  DEFAULT ${defaultExpr}`] : []),
    ...(isNotNull === 'true' ? ['  NOT NULL'] : []),
    ...constraints.filter((constraint) => !isLater(constraint)).map((text) => `  ${text}`),
  ]
  const later = constraints.filter(isLater).map((text) => `ALTER DOMAIN ${target} ADD ${text};`)
  return [`${lines.join('\n')};`, ...later].join('\n\n')
}

/**
 * Puts each item on its own indented line, so 'a' and 'b' become two lines with a comma after the
 * first. An empty list gives an empty string, which leaves `()` in the statement.
 */
function inLines(items: readonly string[]): string {
  return items.length === 0 ? '' : `\n  ${items.join(',\n  ')}\n`
}
