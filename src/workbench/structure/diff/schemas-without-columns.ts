// Columns are loaded schema by schema, and a load may fail. A schema that has relations but not one column
// was never read: compared as it stands, all its columns would seem to be gone.

import type { SchemaInfo } from '../../../shared/schema/schema-info'

export function schemasWithoutColumns({ tables, columns }: SchemaInfo): string[] {
  const read = new Set(columns.map(({ schema }) => schema))
  return [...new Set(tables.map(({ schema }) => schema))].filter((schema) => !read.has(schema))
}
