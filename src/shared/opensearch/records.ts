// What the OpenSearch driver reads from a cluster, as the screens receive it. OpenSearch and
// Elasticsearch answer in different forms; the driver reads either into these records.

import { z } from 'zod'
import type { PackedRows } from '../results/packed-rows'
import type { Row } from '../results/query-result'
import { wholeNumber } from '../whole-number'

export const OsIndex = z.object({
  index: z.string(),
  health: z.string(), // empty when the cluster does not say, as is status
  status: z.string(),
  uuid: z.string().nullable(),
  primaries: wholeNumber,
  replicas: wholeNumber, // per primary shard
  docsCount: wholeNumber,
  docsDeleted: wholeNumber,
  storeBytes: wholeNumber,
  isNameOnly: z.boolean().optional(), // the login may not read the rest
})
export type OsIndex = z.infer<typeof OsIndex>

/** Why the login may not read a part of the overview, in the cluster's words. */
export const OsRefusals = z.object({
  health: z.string().optional(), // with the number of nodes
  indices: z.string().optional(), // the list holds the names that could be found in other ways
})
export type OsRefusals = z.infer<typeof OsRefusals>

export const OsOverview = z.object({
  clusterName: z.string(),
  distribution: z.string(),
  version: z.string(),
  health: z.string(),
  nodes: wholeNumber,
  indices: z.array(OsIndex),
  refusals: OsRefusals,
})
export type OsOverview = z.infer<typeof OsOverview>

// A tree: the root carries the name of the index or the pattern that was asked for.
export interface OsMappingNode {
  readonly name: string
  readonly type: string | null
  readonly children: readonly OsMappingNode[]
  readonly multiFields?: readonly { name: string; type: string | null }[] | undefined
  readonly conflicts?: readonly string[] | undefined // every type, when indices map the field differently
}
export const OsMappingNode: z.ZodType<OsMappingNode> = z.object({
  name: z.string(),
  type: z.string().nullable(),
  get children() {
    return z.array(OsMappingNode)
  },
  multiFields: z.array(z.object({ name: z.string(), type: z.string().nullable() })).optional(),
  conflicts: z.array(z.string()).optional(),
})

export const OsHit = z.object({
  index: z.string(),
  id: z.string(),
  score: z.number().nullable(),
  source: z.unknown(),
  sort: z.array(z.unknown()).optional(), // where the next page starts (search after)
  routing: z.string().optional(), // where it was stored, when not by its id
  seqNo: z.number().optional(), // with the term, the state that was found
  primaryTerm: z.number().optional(),
})
export type OsHit = z.infer<typeof OsHit>

export const OsSearchResult = z.object({
  total: wholeNumber,
  totalRelation: z.enum(['eq', 'gte']).default('eq'), // gte: the cluster stopped counting at total
  took: wholeNumber, // milliseconds
  hits: z.array(OsHit),
  aggregations: z.unknown(), // null when there are none
  fields: z.array(z.string()),
  incomplete: z.string().optional(), // why hits may be missing
})
export type OsSearchResult = z.infer<typeof OsSearchResult>

export const OsSearchInTransit = z.object({
  ...OsSearchResult.shape,
  hits: z.union([z.instanceof(Uint8Array), z.array(OsHit)]), // see open-hits.ts
})
export type OsSearchInTransit = z.infer<typeof OsSearchInTransit>

export const OsSqlResult = z.object({
  columns: z.array(z.object({ name: z.string(), type: z.string() })),
  rows: z.array(z.array(z.unknown())),
  total: wholeNumber,
  durationMs: z.number(),
  cursor: z.string().nullable().optional(),
})
export type OsSqlResult = z.infer<typeof OsSqlResult>

export const OsRawResponse = z.object({
  status: wholeNumber,
  body: z.unknown(),
  rawBody: z.string().optional(), // only when body holds integers beyond 2^53 as text
  isJson: z.boolean().optional(), // of a body that was asked for as text
  rows: z.custom<Row[] | PackedRows>().optional(), // the pieces of such a body when it is long
  durationMs: z.number(),
})
export type OsRawResponse = z.infer<typeof OsRawResponse>

export const OsAlias = z.object({
  alias: z.string(),
  index: z.string(),
  filter: z.string().nullable(),
  isWriteIndex: z.boolean(),
})
export type OsAlias = z.infer<typeof OsAlias>

export const OsIlmPolicy = z.object({
  name: z.string(),
  policy: z.unknown(), // as the cluster sent it: the distributions shape their phases differently
  lastUpdated: z.number().nullable(), // milliseconds since the epoch
})
export type OsIlmPolicy = z.infer<typeof OsIlmPolicy>

export const OsFieldStats = z.object({
  field: z.string(),
  type: z.string().nullable(),
  cardinality: wholeNumber.nullable(),
  topValues: z.array(z.object({ value: z.string(), count: wholeNumber })),
  isTime: z.boolean(),
  aggField: z.string().nullable().optional(), // the keyword sub-field that stood in for a text field
  error: z.string().nullable().optional(),
})
export type OsFieldStats = z.infer<typeof OsFieldStats>
