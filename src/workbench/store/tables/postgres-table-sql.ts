// What PostgreSQL's catalogs tell about the row-level-security policies of a table.

import type { BuiltSql } from './table-page-sql'

export function buildRlsPoliciesSql(schema: string, table: string): BuiltSql {
  return { sql: POLICIES, params: [schema, table] }
}

export function buildRlsCountSql(schema: string, table: string): BuiltSql {
  return { sql: POLICY_COUNT, params: [schema, table] }
}

/** Selects one row, which is true while the table's policies are in force. */
export function buildRlsEnabledSql(schema: string, table: string): BuiltSql {
  return { sql: RLS_ENABLED, params: [schema, table] }
}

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
