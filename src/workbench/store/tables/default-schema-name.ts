// Which schema is meant when none is named?

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo } from '../../../shared/schema/schema-info'

export type SessionConfig = ConnectionConfig | null

/**
 * Where the server looks up a table that is named without its schema. Empty on MySQL while no database is chosen:
 * it then refuses such a name.
 */
export function defaultSchemaName(
  { schemas }: Pick<SchemaInfo, 'schemas'>,
  config: SessionConfig,
): string | undefined {
  const preferred = dialectFor(config?.engine).defaultSchema(config?.database ?? '')
  if (preferred === '') return ''
  return (schemas.find(({ name }) => name === preferred) ?? schemas[0])?.name
}
