// One page of the keys of a database, with the type and the remaining time of each. Only SCAN is used, in
// steps that never hold up the server, and for a limited time: a rare pattern may match nothing for long.

import type { Redis } from 'ioredis'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import type { RedisKeyMeta, RedisScanResult } from '../../shared/redis/records'
import { encodeKey, readEscapedKey } from '../../shared/redis/wire-key'
import { keyWord, readAll, send, type Command, type Outcome } from './commands'
import { nodeId } from './node-state'
import { asBytes, asList, asNumber, asText } from './replies'
import { readScanPosition, writeScanPosition } from './scan-position'
import { remainingMs, valueType } from './value-type'

const BUDGET_MS = 1_500
const LONGEST_STEP = 50_000
const MOMENT_MS = 50 // for which a step may hold up the server

type ScanRequest = Omit<WorkerRequestOf<'redisScan'>, 'kind' | 'id'>

export async function scanKeys(
  nodes: readonly Redis[],
  { cursor, match, count, type, db, minResults = 1, budgetMs = BUDGET_MS }: ScanRequest,
): Promise<RedisScanResult> {
  const named = await findNamedKey(nodes, match, type)
  if (named) return { cursor: '0', keys: named, scanned: named.length, iterations: 1, db }
  const ids = nodes.map(nodeId)
  const nextStep = growingSteps({ match, count, type })
  const deadline = performance.now() + budgetMs
  const found = new Map<string, Redis>() // the node that each key lives on
  let position = readScanPosition(cursor, ids)
  let iterations = 0
  let isDone: boolean
  do {
    const node = nodes[position.node]!
    const step = await nextStep(node, position.cursor)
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

/**
 * Returns a function that sends one call of SCAN. Where little matches, the steps grow: over a slow connection, a
 * million keys would take a minute otherwise.
 */
export function growingSteps({ match, count, type }: ScanStepOptions) {
  let size = count
  let fastestMs = Infinity // how long an answer is on its way
  return async (node: Redis, cursor: string): Promise<ScanStep> => {
    const start = performance.now()
    const step = await scanStep(node, cursor, { match, count: size, type })
    const tookMs = performance.now() - start
    fastestMs = Math.min(fastestMs, tookMs)
    const isRare = step.keys.length < size / 16
    if (!isRare) size = count
    else if (tookMs - fastestMs < MOMENT_MS) size = Math.min(2 * size, LONGEST_STEP)
    else if (tookMs - fastestMs > 2 * MOMENT_MS) size = Math.max(count, Math.round(size / 2))
    return step
  }
}

interface ScanStep {
  readonly cursor: string
  readonly keys: string[]
}

/** One call of SCAN, with the keys in their wire form. */
export async function scanStep(
  node: Redis,
  cursor: string,
  { match, count, type }: ScanStepOptions,
): Promise<ScanStep> {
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

/**
 * Asks directly for the key that a pattern without wildcards names. Undefined when the pattern has some, or when no
 * server could say whether the key is there.
 */
async function findNamedKey(
  nodes: readonly Redis[],
  pattern: string | undefined,
  wantedType: string | undefined,
): Promise<RedisKeyMeta[] | undefined> {
  const name = pattern && literalOf(pattern)
  if (!name) return undefined
  const names = new Set([name, readEscapedKey(pattern) ?? name]) // a key that is no text is listed with escapes
  const found: RedisKeyMeta[] = []
  for (const key of names) {
    const questions: Command[] = [
      ['TYPE', keyWord(key)],
      ['PTTL', keyWord(key)],
    ]
    // On a cluster, only the server that has the key answers, and the others name it.
    const outcomes = await Promise.all(nodes.map((node) => readAll(node, questions)))
    const answer = outcomes.find(([type]) => type && !type[0])
    if (!answer) return undefined
    const type = asText(answer[0]![1])
    const isWanted = !wantedType || type.toLowerCase() === wantedType.toLowerCase()
    if (type !== 'none' && isWanted) {
      found.push({ key, ...readTypeAndTime(...answer), sizeBytes: null })
    }
  }
  return found
}

/** Returns the only text that a pattern matches; undefined when it has wildcards. */
function literalOf(pattern: string): string | undefined {
  const parts = pattern.match(/\\[^]|[^*?[]/g) ?? []
  if (parts.join('') !== pattern) return undefined
  return parts.map((part) => (part.length > 1 ? part.slice(1) : part)).join('')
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
