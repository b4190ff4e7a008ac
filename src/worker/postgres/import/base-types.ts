// Of which types are the columns of a table? A domain is what it is made of.

import type { ImportJobSpec } from '../../../shared/jobs/import'
import { qualifiedName } from '../../../shared/sql/postgres-names'
import type { PostgresSession } from '../session'

/** By column. Nothing for a table that is not there: the insert will say so. */
export async function baseTypes(
  session: PostgresSession,
  { schema, table }: Pick<ImportJobSpec, 'schema' | 'table'>,
): Promise<ReadonlyMap<string, string>> {
  const { rows } = await session.run(TYPES_SQL, [qualifiedName(schema, table)])
  return new Map(rows as [string, string][])
}

const TYPES_SQL = `
  WITH RECURSIVE base (name, type) AS (
    SELECT attname::text, atttypid FROM pg_attribute
    WHERE attrelid = to_regclass($1) AND attnum > 0 AND NOT attisdropped
    UNION ALL
    SELECT name, typbasetype FROM base JOIN pg_type ON oid = type WHERE typtype = 'd'
  )
  SELECT name, format_type(type, NULL) FROM base`
