// One page of the keys of a database, with the type and the remaining time of each. Only SCAN is used, in
// steps that never hold up the server, and for a limited time: a rare pattern may match nothing for long.

import type { Redis } from 'ioredis'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import type { RedisKeyMeta, RedisScanResult } from '../../shared/redis/records'
import { encodeKey } from '../../shared/redis/wire-key'
import { keyWord, readAll, send, type Command, type Outcome } from './commands'
import { nodeId } from './node-state'
import { asBytes, asList, asNumber, asText } from './replies'
import { readScanPosition, writeScanPosition } from './scan-position'
import { remainingMs, valueType } from './value-type'

const BUDGET_MS = 1_500

type ScanRequest = Omit<WorkerRequestOf<'redisScan'>, 'kind' | 'id'>

export async function scanKeys(
  nodes: readonly Redis[],
  { cursor, match, count, type, db, minResults = 1, budgetMs = BUDGET_MS }: ScanRequest,
): Promise<RedisScanResult> {
  const ids = nodes.map(nodeId)
  const deadline = performance.now() + budgetMs
  const found = new Map<string, Redis>() // the node that each key lives on
  let position = readScanPosition(cursor, ids)
  let iterations = 0
  let isDone: boolean
  do {
    const node = nodes[position.node]!
    const step = await scanStep(node, position.cursor, { match, count, type })
    iterations++
    for (const key of step.keys) if (!found.has(key)) found.set(key, node)
    const isNodeDone = step.cursor === '0'
    isDone = isNodeDone && position.node === nodes.length - 1
    position = { node: position.node + Number(isNodeDone), cursor: step.cursor }
  } while (!isDone && found.size < minResults && performance.now() < deadline)

  const keys = await describeKeys(nodes, found)
  return {
    cursor: isDone ? '0' : writeScanPosition(position, ids),
    keys,
    scanned: keys.length,
    iterations,
    db,
  }
}

export interface ScanStepOptions {
  readonly match?: string | undefined
  readonly count: number // a hint
  readonly type?: string | undefined
}

/** One call of SCAN, with the keys in their wire form. */
export async function scanStep(
  node: Redis,
  cursor: string,
  { match, count, type }: ScanStepOptions,
): Promise<{ cursor: string; keys: string[] }> {
  const [next, keys] = asList(
    await send(node, [
      ...(['SCAN', cursor] as const),
      ...(match ? ['MATCH', match] : []),
      ...['COUNT', count],
      ...(type ? ['TYPE', type] : []),
    ]),
  )
  return { cursor: asText(next), keys: asList(keys).map((key) => encodeKey(asBytes(key))) }
}

/** In the order in which they were found, without those that were deleted meanwhile. */
async function describeKeys(
  nodes: readonly Redis[],
  found: ReadonlyMap<string, Redis>,
): Promise<RedisKeyMeta[]> {
  const described = new Map<string, RedisKeyMeta>()
  const describeOn = async (node: Redis) => {
    const keys = [...found.keys()].filter((key) => found.get(key) === node)
    const questions = keys.flatMap((key): Command[] => [
      ['TYPE', keyWord(key)],
      ['PTTL', keyWord(key)],
    ])
    const outcomes = await readAll(node, questions)
    keys.forEach((key, index) => {
      const meta = readTypeAndTime(outcomes[2 * index], outcomes[2 * index + 1])
      described.set(key, { key, ...meta, sizeBytes: null })
    })
  }
  await Promise.all(nodes.map(describeOn))
  return [...found.keys()].flatMap((key) => {
    const meta = described.get(key)
    return meta && meta.type !== 'none' ? [meta] : []
  })
}

/** Reads the outcomes of TYPE and PTTL. What the user may not read stays unknown. */
export function readTypeAndTime(
  [typeError, type]: Outcome = [null],
  [, milliseconds]: Outcome = [null],
): Pick<RedisKeyMeta, 'type' | 'ttlMs'> {
  return {
    type: valueType(typeError ? 'unknown' : asText(type)),
    ttlMs: remainingMs(asNumber(milliseconds)),
  }
}
