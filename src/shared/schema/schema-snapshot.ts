// Named, dated copies of a schema, to compare with the live one or with each other.

import { z } from 'zod'
import { SchemaInfo } from './schema-info'

export const SchemaSnapshotMeta = z.object({
  id: z.string(),
  connectionId: z.string().nullable(),
  connectionName: z.string(),
  name: z.string(),
  createdAt: z.number(),
})
export type SchemaSnapshotMeta = z.infer<typeof SchemaSnapshotMeta>

// The store adds the id and the time.
export const SchemaSnapshotSaveRequest = z.object({
  ...SchemaSnapshotMeta.omit({ id: true, createdAt: true }).shape,
  schema: SchemaInfo,
})
export type SchemaSnapshotSaveRequest = z.infer<typeof SchemaSnapshotSaveRequest>
