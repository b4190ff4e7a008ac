// Returns the structure of the database as it is now. What the sidebar shows was read some time ago, and others may have
// changed the database since.

import type { SchemaInfo } from '../../shared/schema/schema-info'
import { useSession } from './use-session'

/** Rejects when the schema can't be read. `withColumns`: those of all schemas, and not only of the ones in use. */
export async function freshSchema({ withColumns = false } = {}): Promise<SchemaInfo> {
  const { activeConfig, refreshSchema, ensureAllSchemaColumns } = useSession.getState()
  await refreshSchema()
  if (withColumns) await ensureAllSchemaColumns()
  const { schema, schemaError, activeConfig: now } = useSession.getState()
  if (now !== activeConfig) throw new Error('The connection was changed meanwhile. Start again.')
  if (!schema || schemaError !== null) {
    throw new Error(
      `The schema could not be read. ${schemaError ?? 'Connect to a database first.'}`,
    )
  }
  return schema
}
