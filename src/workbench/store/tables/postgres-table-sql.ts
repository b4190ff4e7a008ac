// What PostgreSQL's catalogs tell about a table beyond its columns' names: its definition and its
// row-level-security policies.

import { POSTGRES_DIALECT } from '../../../shared/engines/sql-dialect'
import type { BuiltSql } from './table-page-sql'

/** Rows of kind, ord, c1 to c4: the columns ('col'), then the constraints ('con'), then the indexes ('idx'). */
export function buildDefinitionQuerySql(schema: string, table: string): BuiltSql {
  return { sql: DEFINITION, params: [POSTGRES_DIALECT.qualify(schema, table), schema, table] }
}

export function buildRlsPoliciesSql(schema: string, table: string): BuiltSql {
  return { sql: POLICIES, params: [schema, table] }
}

export function buildRlsCountSql(schema: string, table: string): BuiltSql {
  return { sql: POLICY_COUNT, params: [schema, table] }
}

/** One row, true while the table's policies are in force. */
export function buildRlsEnabledSql(schema: string, table: string): BuiltSql {
  return { sql: RLS_ENABLED, params: [schema, table] }
}

const DEFINITION = `\
SELECT 'col' AS kind, a.attnum AS ord, a.attname AS c1,
       pg_catalog.format_type(a.atttypid, a.atttypmod) AS c2,
       CASE WHEN a.attnotnull THEN 'NOT NULL' ELSE '' END AS c3,
       COALESCE(pg_get_expr(d.adbin, d.adrelid), '') AS c4
FROM pg_attribute a
LEFT JOIN pg_attrdef d ON d.adrelid = a.attrelid AND d.adnum = a.attnum
WHERE a.attrelid = $1::regclass AND a.attnum > 0 AND NOT a.attisdropped
UNION ALL
SELECT 'con', 10000 + ROW_NUMBER() OVER (ORDER BY conname), conname, pg_get_constraintdef(oid), '', ''
FROM pg_constraint
WHERE conrelid = $1::regclass
UNION ALL
SELECT 'idx', 20000 + ROW_NUMBER() OVER (ORDER BY indexname), indexname, indexdef, '', ''
FROM pg_indexes
WHERE schemaname = $2 AND tablename = $3
ORDER BY ord`

const POLICIES = `\
SELECT policyname, cmd, COALESCE(array_to_string(roles, ', '), 'public') AS roles,
       COALESCE(qual::text, '') AS qual, COALESCE(with_check::text, '') AS with_check, permissive
FROM pg_policies
WHERE schemaname = $1 AND tablename = $2
ORDER BY policyname`

const POLICY_COUNT = `\
SELECT COUNT(*)::int AS n
FROM pg_policies
WHERE schemaname = $1 AND tablename = $2`

const RLS_ENABLED = `\
SELECT c.relrowsecurity
FROM pg_class c
JOIN pg_namespace n ON n.oid = c.relnamespace
WHERE n.nspname = $1 AND c.relname = $2`
