// Which columns of a table take JSON, and which whole numbers only? What a JSON file holds for them is
// written in another way than for the rest: a JSON text "123" keeps its quotes, and 1.0 is handed over as 1.

import type { JsonCellKind } from '../../../shared/imports/json-objects'
import type { ImportJobSpec } from '../../../shared/jobs/import'
import { qualifiedName } from '../../../shared/sql/postgres-names'
import type { JsonCellKinds } from '../../imports/read-rows'
import type { PostgresSession } from '../session'

/** Nothing for a table that is not there: the insert will say so. */
export async function jsonCellKinds(
  session: PostgresSession,
  { schema, table }: ImportJobSpec,
): Promise<JsonCellKinds> {
  const { rows } = await session.run(KINDS_SQL, [qualifiedName(schema, table)])
  return new Map(rows as [string, JsonCellKind][])
}

// A domain is what it is made of.
const KINDS_SQL = `
  WITH RECURSIVE base (name, type) AS (
    SELECT attname::text, atttypid FROM pg_attribute
    WHERE attrelid = to_regclass($1) AND attnum > 0 AND NOT attisdropped
    UNION ALL
    SELECT name, typbasetype FROM base JOIN pg_type ON oid = type WHERE typtype = 'd'
  )
  SELECT name, CASE WHEN type IN ('json'::regtype, 'jsonb'::regtype) THEN 'json' ELSE 'integer' END
  FROM base
  WHERE type IN ('json'::regtype, 'jsonb'::regtype, 'int2'::regtype, 'int4'::regtype, 'int8'::regtype)`
