// Reads the types of a table's columns. A domain is replaced by the type that it is based on.

import type { ImportJobSpec } from '../../../shared/imports/import-job'
import { qualifiedName } from '../../../shared/sql/postgres-names'
import type { PostgresSession } from '../session'

/** Returns the types by column; empty when there is no such table, which the insert will report. */
export async function baseTypes(
  session: PostgresSession,
  { schema, table }: Pick<ImportJobSpec, 'schema' | 'table'>,
): Promise<ReadonlyMap<string, string>> {
  const { rows } = await session.ask(TYPES_SQL, [qualifiedName(schema, table)])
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
