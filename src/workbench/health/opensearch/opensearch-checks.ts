// What the OpenSearch health screen asks: a handful of reads, one after the other to spare the cluster.

import { ipc } from '../../base/ipc'
import { refusalReason } from '../../opensearch/ask-cluster'
import { guardedCheck } from '../result/guarded-check'
import type { HealthCheckResult } from '../result/health-result'
import {
  explainAllocation,
  unassignedShards,
  type AllocationExplanation,
  type UnassignedShard,
} from './allocation'
import { clusterResult } from './cluster-health'
import { disksResult, nodeDisks, watermarks } from './disks'
import { busiestThreads, hotThreadsResult } from './hot-threads'

/**
 * The generator delivers this in three parts: cluster with explanations, then disks, then threads.
 * Consumers must cope with keys that have not arrived yet.
 */
export interface OpenSearchChecks {
  readonly cluster: HealthCheckResult
  readonly explanations: readonly AllocationExplanation[]
  readonly disks: HealthCheckResult
  readonly threads: HealthCheckResult
}

/**
 * Holds for each request on its own, not for the run as a whole.
 */
const TIMEOUT_MS = 15_000
/**
 * Every explained shard costs one more request, so this also bounds how long the first part can
 * take.
 */
const MOST_EXPLAINED = 5

export async function* openSearchChecks(): AsyncGenerator<Partial<OpenSearchChecks>> {
  // Lives outside the guarded function because that one may return only a HealthCheckResult. If
  // the health request fails, the list stays empty and is yielded that way.
  let explanations: readonly AllocationExplanation[] = []
  const cluster = await guarded(async () => {
    const health = await get('/_cluster/health?level=indices')
    const listing = '/_cat/shards?format=json&h=index,shard,prirep,state,unassigned.reason'
    // A refused shard listing must not cost the cluster status, so it counts as no unassigned
    // shards.
    const shards = unassignedShards(await get(listing).catch(() => []))
    // Has to come before clusterResult, which takes the explanations as input.
    explanations = await explain(shards)
    return clusterResult(health, explanations, shards)
  })
  yield { cluster, explanations }

  const disks = await guarded(async () => {
    const allocation = nodeDisks(await get('/_cat/allocation?format=json&bytes=b'))
    // Reading the settings may be refused even where disk usage is readable. The disks are then
    // judged with undefined settings instead of failing the check.
    const settings = await get('/_cluster/settings?include_defaults=true&flat_settings=true').catch(
      () => undefined,
    )
    return disksResult(allocation, watermarks(settings))
  })
  yield { disks }

  const threads = await guarded(async () => {
    const report = await get('/_nodes/hot_threads?threads=3&interval=500ms')
    // An answer that is not text becomes an empty report, which ends as "No data".
    return hotThreadsResult(busiestThreads(typeof report === 'string' ? report : ''))
  })
  yield { threads }
}

function guarded(check: () => Promise<HealthCheckResult>): Promise<HealthCheckResult> {
  return guardedCheck(check, { privilege: 'needs cluster monitor permission' })
}

async function get(path: string): Promise<unknown> {
  const { status, body } = await ipc.os.request({ method: 'GET', path, timeoutMs: TIMEOUT_MS })
  // Only the report on threads is a text, and it begins with the name of a node.
  const isFromCluster = typeof body === 'string' ? body.startsWith(':::') : status < 300
  // Both conditions are needed: a login page can arrive with status 200, and a redirect with a
  // parsed body is no answer either. Statuses from 400 on fall through to the last error.
  if (status < 400 && isFromCluster) return body
  if (status < 400)
    throw new Error(`${path} was not answered by OpenSearch, but by a proxy or a login page.`)
  // A text body may be a whole error page, so only its first 200 characters go into the message.
  const detail = typeof body === 'string' ? body.slice(0, 200) : (refusalReason(body) ?? '')
  throw new Error(`${status} on ${path}: ${detail}`)
}

/** Explains the first few shards. Those whose data is missing come before those that only lack a copy. */
async function explain(shards: readonly UnassignedShard[]): Promise<AllocationExplanation[]> {
  // Objects would be compared by identity, so the questions are turned into JSON first, and
  // replicas of the same shard collapse into one. The set keeps the sorted order, and the text
  // doubles as the request body.
  const questions = new Set(
    shards
      .toSorted((one, other) => Number(other.primary) - Number(one.primary))
      .map(({ index, shard, primary }) => JSON.stringify({ index, shard, primary })),
  )
  const explanations: AllocationExplanation[] = []
  for (const body of [...questions].slice(0, MOST_EXPLAINED)) {
    const path = '/_cluster/allocation/explain'
    // A failed request skips just this shard, so the remaining ones still get their explanation.
    // The loop awaits each answer before it asks the next question.
    const answer = await ipc.os
      .request({ method: 'POST', path, body, timeoutMs: TIMEOUT_MS })
      .catch(() => undefined)
    const explanation = answer && answer.status < 400 ? explainAllocation(answer.body) : undefined
    if (explanation) explanations.push(explanation)
  }
  return explanations
}
