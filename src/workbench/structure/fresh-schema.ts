// Returns the structure of the database as it is now. What the sidebar shows was read some time ago, and others may have
// changed the database since.

import type { SchemaInfo } from '../../shared/schema/schema-info'
import { ipc } from '../base/ipc'
import { mergeColumns } from '../store/slices/schema-slice'
import { useSession } from '../store/use-session'
import { watchSession } from '../store/watch-session'

/**
 * Rejects when the schema can't be read. `columnsOf`: a schema whose columns are needed, or null for those of all.
 * Without it, only the schemas in use have theirs.
 */
export async function freshSchema({
  columnsOf,
}: { readonly columnsOf?: string | null } = {}): Promise<SchemaInfo> {
  const { refreshSchema, ensureSchemaColumns } = useSession.getState()
  const isSameSession = watchSession(useSession.getState)
  const checked = () => {
    const { schema, schemaError } = useSession.getState()
    if (!isSameSession()) throw new Error('The connection was changed meanwhile. Start again.')
    if (schema && schemaError === null) return schema
    throw new Error(
      `The schema could not be read. ${schemaError ?? 'Connect to a database first.'}`,
    )
  }
  await refreshSchema()
  if (typeof columnsOf === 'string') await ensureSchemaColumns(columnsOf)
  const schema = checked()
  if (columnsOf !== null) return schema

  // The session doesn't keep these columns: it would read those of thousands of schemas at each refresh.
  const { columnSchemas } = useSession.getState()
  const others = schema.schemas.map(({ name }) => name).filter((name) => !columnSchemas.has(name))
  if (others.length === 0) return schema
  const part = await ipc.conn.introspect({ objects: false, columnSchemas: others })
  checked()
  return mergeColumns(schema, part, others)
}
