// What the session knows of the structure of the database.

import type { SchemaInfo } from '../../../shared/schema/schema-info'

export interface SchemaSlice {
  schema: SchemaInfo | null
  schemaLoading: boolean
  schemaError: string | null
  columnSchemas: ReadonlySet<string> // schemas whose columns, keys and indexes are loaded
  expandedSchemas: ReadonlySet<string>
  activeTable: { readonly schema: string; readonly name: string } | null

  /** Reads the whole schema again, or only the tables and views of these names if nothing else was changed. */
  refreshSchema(altered?: readonly string[]): Promise<void>
  ensureSchemaColumns(schema: string): Promise<void>
  toggleSchema(schema: string): void
}
