// Why is a shard on no node? Explains the cluster's codes for reasons and deciders in plain words.

import { isRecord } from '../../../shared/is-record'
import { numberOf, textOf } from '../result/cell-values'

export interface UnassignedShard {
  readonly index: string
  readonly shard: number
  readonly primary: boolean
  readonly reason: string // a code, such as NODE_LEFT
}

export interface AllocationExplanation {
  readonly index: string
  readonly shard: number
  readonly primary: boolean
  readonly reason: string
  readonly causes: readonly string[]
  readonly fix: string | undefined
}

/** Reads the rows of GET /_cat/shards. */
export function unassignedShards(body: unknown): UnassignedShard[] {
  return listOf(body)
    .filter(({ state }) => state === 'UNASSIGNED')
    .map((row) => ({
      index: textOf(row.index),
      shard: numberOf(row.shard),
      primary: row.prirep === 'p',
      reason: textOf(row['unassigned.reason']),
    }))
}

/** Reads an answer of /_cluster/allocation/explain; undefined when it is about no index. */
export function explainAllocation(body: unknown): AllocationExplanation | undefined {
  if (!isRecord(body) || !body.index) return undefined
  const code = isRecord(body.unassigned_info) ? textOf(body.unassigned_info.reason) : ''
  const refusals = listOf(body.node_allocation_decisions).flatMap((node) =>
    listOf(node.deciders)
      .filter(({ decision }) => decision === 'NO')
      .map(({ decider, explanation }) => ({
        decider: textOf(decider),
        node: textOf(node.node_name),
        text: DECIDER_TEXT.get(textOf(decider)) ?? textOf(explanation),
      })),
  )
  const causes = refusals.map(({ node, text }) => (node ? `${node}: ${text}` : text))
  const inShort =
    textOf(body.allocate_explanation) || textOf(body.can_allocate) || (REASON_TEXT.get(code) ?? '')
  return {
    index: textOf(body.index),
    shard: numberOf(body.shard),
    primary: body.primary === true,
    reason: reasonText(code),
    causes: causes.length > 0 ? [...new Set(causes)] : inShort ? [inShort] : [],
    fix: fixOf(refusals.map(({ decider }) => decider)),
  }
}

export function reasonText(code: string): string {
  return REASON_TEXT.get(code) ?? code
}

/** Returns the records in a list, and none for anything else. */
export function listOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : []
}

/** A shard that failed too often is not tried again, whatever else is fixed, so that advice comes first. */
function fixOf(deciders: readonly string[]): string | undefined {
  const decider = deciders.includes('max_retry')
    ? 'max_retry'
    : deciders.find((name) => FIXES.has(name))
  return decider && FIXES.get(decider)
}

const FIXES = new Map([
  ['max_retry', 'POST _cluster/reroute?retry_failed=true once the underlying cause is fixed.'],
  [
    'disk_threshold',
    'Free disk space, add a node, or raise the watermarks temporarily (cluster.routing.allocation.disk.watermark.*).',
  ],
  ['same_shard', 'Add a data node, or lower index.number_of_replicas.'],
  ['enable', 'Set cluster.routing.allocation.enable back to "all".'],
])

const REASON_TEXT = new Map([
  ['INDEX_CREATED', 'The index was just created and its shards are not allocated yet.'],
  ['CLUSTER_RECOVERED', 'The cluster restarted and is still recovering this shard.'],
  ['INDEX_REOPENED', 'The index was reopened.'],
  ['DANGLING_INDEX_IMPORTED', 'The index was imported from disk.'],
  ['NEW_INDEX_RESTORED', 'The index is being restored from a snapshot.'],
  ['EXISTING_INDEX_RESTORED', 'The index is being restored from a snapshot.'],
  ['REPLICA_ADDED', 'A replica was added and has not been allocated yet.'],
  ['ALLOCATION_FAILED', 'Allocation was attempted and failed (see the decider details below).'],
  ['NODE_LEFT', 'The node holding this shard left the cluster.'],
  ['REINITIALIZED', 'The shard was reinitialised.'],
  ['REROUTE_CANCELLED', 'A reroute command cancelled the allocation.'],
  ['REALLOCATED_REPLICA', 'A better node was found for this replica.'],
  ['PRIMARY_FAILED', 'The primary failed while this replica was initialising.'],
  ['FORCED_EMPTY_PRIMARY', 'An empty primary was forced.'],
  ['MANUAL_ALLOCATION', 'The shard was allocated manually.'],
])

const DECIDER_TEXT = new Map([
  ['disk_threshold', 'The node is above its disk watermark, so no new shards are allocated to it.'],
  [
    'same_shard',
    'The node already holds a copy of this shard; replicas must live on a different node.',
  ],
  ['filter', 'An allocation filter (include / exclude / require) rules this node out.'],
  ['awareness', 'Allocation awareness (zone / rack) forbids this placement.'],
  [
    'shards_limit',
    'The per-node shard limit (total_shards_per_node or cluster.max_shards_per_node) is reached.',
  ],
  [
    'replica_after_primary_active',
    'The primary is not active yet, so its replica cannot be allocated.',
  ],
  ['max_retry', 'Allocation failed too many times and stopped retrying.'],
  ['node_version', 'The node runs an older version than the shard source.'],
  ['enable', 'Shard allocation is disabled (cluster.routing.allocation.enable).'],
  ['throttling', 'Too many recoveries are already running; this one waits its turn.'],
  ['data_tier', 'No node with the required data tier is available.'],
  ['resize', 'A shrink / split source shard is not on the right node.'],
  ['restore_in_progress', 'A snapshot restore is still running.'],
  ['snapshot_in_progress', 'A snapshot is running on this shard.'],
  ['node_shutdown', 'The node is marked for shutdown.'],
])
