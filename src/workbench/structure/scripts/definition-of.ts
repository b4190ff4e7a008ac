// The scripts that make PostgreSQL's other objects again: routines, sequences, types and extensions.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type {
  SchemaExtension,
  SchemaRoutine,
  SchemaSequence,
  SchemaType,
} from '../../../shared/schema/schema-info'
import { cellText, run } from '../../store/tables/run-catalog-query'
import { finished, ident, qualified } from './script-names'

export async function loadRoutineDefinition({ oid }: Pick<SchemaRoutine, 'oid'>): Promise<string> {
  const [row] = await run('SELECT pg_get_functiondef($1::oid)::text', [oid])
  return finished(cellText(row?.[0]))
}

export async function loadSequenceDdl({ schema, name }: SchemaSequence): Promise<string> {
  const [row] = await run(
    `SELECT data_type::text, increment_by::text, min_value::text, max_value::text, start_value::text,
       cache_size::text, cycle::text
     FROM pg_sequences WHERE schemaname = $1 AND sequencename = $2`,
    [schema, name],
  )
  if (!row) throw new Error(`sequence ${schema}.${name} not found`)
  const [type, increment, min, max, start, cache, cycle] = row.map(cellText)
  return [
    `CREATE SEQUENCE ${qualified(schema, name)}`,
    `  AS ${type}`,
    `  INCREMENT BY ${increment}`,
    `  MINVALUE ${min}`,
    `  MAXVALUE ${max}`,
    `  START WITH ${start}`,
    `  CACHE ${cache}`,
    cycle === 'true' ? '  CYCLE;' : '  NO CYCLE;',
  ].join('\n')
}

export async function loadTypeDdl(type: SchemaType): Promise<string> {
  const { schema, name } = type
  const target = qualified(schema, name)
  const ask = (sql: string) => run(sql, [schema, name])
  switch (type.kind) {
    case 'enum': {
      const labels = (type.values ?? []).map(POSTGRES_DIALECT.quoteText)
      return `CREATE TYPE ${target} AS ENUM (${inLines(labels)});`
    }
    case 'composite': {
      const attributes = await ask(
        `SELECT a.attname, format_type(a.atttypid, a.atttypmod)
         FROM pg_attribute a JOIN ${THIS_TYPE} ON a.attrelid = ty.typrelid
         WHERE ${IS_THIS_TYPE} AND a.attnum > 0 AND NOT a.attisdropped
         ORDER BY a.attnum`,
      )
      const lines = attributes.map(([column, of]) => `${ident(cellText(column))} ${cellText(of)}`)
      return `CREATE TYPE ${target} AS (${inLines(lines)});`
    }
    case 'range': {
      const [row] = await ask(
        `SELECT format_type(r.rngsubtype, NULL)
         FROM pg_range r JOIN ${THIS_TYPE} ON ty.oid = r.rngtypid WHERE ${IS_THIS_TYPE}`,
      )
      return `CREATE TYPE ${target} AS RANGE (\n  SUBTYPE = ${cellText(row?.[0])}\n);`
    }
    case 'domain':
      return domainDdl(type, ask)
  }
}

export function extensionDdl({ name, schema, version }: SchemaExtension): string {
  return [
    `CREATE EXTENSION IF NOT EXISTS ${ident(name)}`,
    `  WITH SCHEMA ${ident(schema)}`,
    `  VERSION ${POSTGRES_DIALECT.quoteText(version)};`,
  ].join('\n')
}

const THIS_TYPE = 'pg_type ty JOIN pg_namespace n ON n.oid = ty.typnamespace'
const IS_THIS_TYPE = 'n.nspname = $1 AND ty.typname = $2'

async function domainDdl(
  { schema, name }: SchemaType,
  ask: (sql: string) => ReturnType<typeof run>,
): Promise<string> {
  const [domain] = await ask(
    `SELECT format_type(ty.typbasetype, ty.typtypmod), ty.typdefault, ty.typnotnull::text
     FROM ${THIS_TYPE} WHERE ${IS_THIS_TYPE}`,
  )
  if (!domain) throw new Error(`domain ${schema}.${name} not found`)
  const [base, defaultExpr, isNotNull] = domain.map(cellText)
  // Newer servers list NOT NULL among the constraints as well.
  const checks = await ask(
    `SELECT k.conname, pg_get_constraintdef(k.oid)
     FROM pg_constraint k JOIN ${THIS_TYPE} ON ty.oid = k.contypid
     WHERE ${IS_THIS_TYPE} AND k.contype = 'c'
     ORDER BY k.conname`,
  )
  const lines = [
    `CREATE DOMAIN ${qualified(schema, name)} AS ${base}`,
    ...(defaultExpr ? [`  DEFAULT ${defaultExpr}`] : []),
    ...(isNotNull === 'true' ? ['  NOT NULL'] : []),
    ...checks.map(
      ([check, definition]) => `  CONSTRAINT ${ident(cellText(check))} ${cellText(definition)}`,
    ),
  ]
  return `${lines.join('\n')};`
}

function inLines(items: readonly string[]): string {
  return items.length === 0 ? '' : `\n  ${items.join(',\n  ')}\n`
}
