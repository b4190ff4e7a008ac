// In which schema does SQL run that names none? The sidebar may list another one.

import type { Session } from '../session/session'
import { defaultSchemaName } from './default-schema-name'
import { findTable } from './table-key'

type RunningSession = Pick<
  Session,
  'activeConfig' | 'connectionGen' | 'schema' | 'searchPath' | 'usedDatabase'
>

/** Where PostgreSQL looks up plain names, in this order. Undefined while it has not said so for the open session. */
export function schemasInPath({
  searchPath,
  connectionGen,
}: Pick<Session, 'searchPath' | 'connectionGen'>): readonly string[] | undefined {
  return searchPath?.connectionGen === connectionGen ? searchPath?.schemas : undefined
}

/** Empty where the server finds nothing by a plain name. */
export function schemaOfSql(session: RunningSession): string | undefined {
  const path = schemasInPath(session)
  if (path) return path[0] ?? ''
  const { schema, activeConfig, usedDatabase } = session
  const database = usedDatabase ?? activeConfig?.database ?? ''
  return schema
    ? defaultSchemaName(schema, activeConfig && { ...activeConfig, database })
    : undefined
}

/** The schema of a table that SQL names, be it with its schema or without. */
export function schemaOfTable(
  session: RunningSession,
  { schema, table }: { readonly schema?: string | undefined; readonly table: string },
): string {
  const isThere = (name: string) => findTable(session.schema, name, table) !== undefined
  return schema ?? schemasInPath(session)?.find(isThere) ?? (schemaOfSql(session) || 'public')
}
