// Is all data there, and does each index have its replicas? The cluster's own colours decide.

import { isRecord } from '../../../shared/is-record'
import { numberOf, textOf } from '../result/cell-values'
import { countText } from '../result/figures'
import {
  nothingJudged,
  worstStatus,
  type HealthCheckResult,
  type HealthFinding,
  type HealthStatus,
} from '../result/health-result'
import { reasonText, type AllocationExplanation, type UnassignedShard } from './allocation'

const MANY_TASKS = 50

const STATUS_OF_COLOUR = new Map<string, HealthStatus>([
  ['green', 'ok'],
  ['yellow', 'warn'],
  ['red', 'crit'],
])

type Counts = Readonly<Record<string, unknown>>

export function clusterResult(
  body: unknown,
  explanations: readonly AllocationExplanation[],
  shards: readonly UnassignedShard[],
): HealthCheckResult {
  if (!isRecord(body)) {
    return nothingJudged(
      'No data',
      'The answer is not from OpenSearch. A proxy or a login page may stand before the cluster.',
    )
  }
  const colour = textOf(body.status)
  const status = STATUS_OF_COLOUR.get(colour) ?? 'unknown'
  const findings = Object.entries(isRecord(body.indices) ? body.indices : {}).flatMap(
    ([name, counts]) =>
      isRecord(counts) && counts.status !== 'green'
        ? indexFinding(name, counts, { explanations, shards })
        : [],
  )
  if (findings.length === 0 && colour !== 'green') {
    findings.push({
      id: 'cluster',
      status,
      title: `Cluster is ${colour || 'unknown'}`,
      evidence: `${countsText(body)} shards.`,
    })
  }
  const tasks = numberOf(body.number_of_pending_tasks)
  if (tasks > MANY_TASKS) {
    findings.push({
      id: 'pending-tasks',
      status: 'warn',
      title: `${countText(tasks)} pending cluster tasks`,
      evidence: 'The master is backed up; mapping updates and shard moves are queueing.',
    })
  }
  return {
    status: worstStatus([{ status }, ...findings]),
    summary: `${colour || 'unknown'}: ${numberOf(body.number_of_nodes)} node(s), ${numberOf(body.unassigned_shards)} unassigned`,
    findings,
  }
}

interface Reasons {
  readonly explanations: readonly AllocationExplanation[]
  readonly shards: readonly UnassignedShard[]
}

function indexFinding(
  name: string,
  counts: Counts,
  { explanations, shards }: Reasons,
): HealthFinding {
  const isRed = counts.status === 'red'
  const unassigned = shards.filter(({ index }) => index === name)
  const primaries = unassigned.filter(({ primary }) => primary).length
  const explanation = explanations.find(({ index }) => index === name)
  const [first] = unassigned
  return {
    id: `index:${name}`,
    status: isRed ? 'crit' : 'warn',
    title: isRed
      ? `${name} is red: ${primaries || 'a'} primary shard(s) unassigned, data is unavailable`
      : `${name} is yellow: ${numberOf(counts.unassigned_shards)} replica shard(s) unassigned`,
    evidence: explanation
      ? [explanation.reason, ...explanation.causes].join(' ').trim()
      : first
        ? reasonText(first.reason)
        : `${countsText(counts)}.`,
    ...(explanation?.fix && { action: { label: 'Suggested fix', note: explanation.fix } }),
  }
}

function countsText(counts: Counts): string {
  const { unassigned_shards, initializing_shards, relocating_shards } = counts
  return `${numberOf(unassigned_shards)} unassigned, ${numberOf(initializing_shards)} initialising, ${numberOf(relocating_shards)} relocating`
}
