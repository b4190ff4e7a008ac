// Deletes one key, a list of keys, or all that match a pattern. UNLINK frees the memory in the background,
// where the server knows it.

import type { Cluster, Redis } from 'ioredis'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import type { RedisBulkDeleteResult, RedisPatternDeleteResult } from '../../shared/redis/records'
import { isLost, keyWord, send, sendAll, type Outcome, type RedisClient } from './commands'
import { isRefusal } from './is-refusal'
import { requireNodeOf } from './node-state'
import { growingSteps } from './scan-keys'

const SCAN_COUNT = 1_000
const SAMPLE_KEYS = 20
const PROBE_KEY = '__ketrel_probe__'

export async function deleteKey(client: RedisClient, key: string): Promise<void> {
  await send(client, [await deleteCommand(client), keyWord(key)])
}

export async function deleteKeys(
  client: RedisClient,
  keys: readonly string[],
): Promise<RedisBulkDeleteResult> {
  if (keys.length === 0) return { deleted: [], failed: [] }
  const command = await deleteCommand(client)
  const words = keys.map(keyWord) // all of them first: a misspelt one must not stop half-way
  if (!client.isCluster) {
    return byOutcome(
      keys,
      await sendAll(
        client,
        words.map((word) => [command, word]),
      ),
    )
  }
  // Each of them may live on another node.
  const outcomes = words.map((word) =>
    requireNodeOf(client as Cluster, word, true)
      .then(() => send(client, [command, word]))
      .then(
        (reply): Outcome => [null, reply],
        (error: Error): Outcome => [error],
      ),
  )
  return byOutcome(keys, await Promise.all(outcomes))
}

export interface FoundKeys {
  readonly keys: readonly string[]
  readonly capped: boolean // there may be more
  readonly silentNodes?: readonly string[] // of a cluster, whose keys are not among them
}

type PatternRequest = Pick<WorkerRequestOf<'redisDeleteByPattern'>, 'match' | 'limit'>

/** Finds the keys that match. When stopped, it resolves to those found so far. */
export async function findKeys(
  nodes: readonly Redis[],
  { match, limit }: PatternRequest,
  stop: AbortSignal,
): Promise<FoundKeys> {
  const found = new Set<string>() // a scan may name a key more than once
  const nextStep = growingSteps({ match, count: SCAN_COUNT })
  for (const node of nodes) {
    let cursor = '0'
    do {
      if (stop.aborted) return { keys: [...found], capped: true }
      const step = await nextStep(node, cursor)
      cursor = step.cursor
      for (const key of step.keys) found.add(key)
      const isOver = cursor === '0' && node === nodes.at(-1)
      if (found.size > limit || (found.size === limit && !isOver)) {
        return { keys: [...found].slice(0, limit), capped: true }
      }
    } while (cursor !== '0')
  }
  return { keys: [...found], capped: false }
}

/** Deletes the keys in batches. When stopped, it resolves to what was deleted so far. */
export async function deleteFound(
  client: RedisClient,
  { keys, capped }: FoundKeys,
  stop: AbortSignal,
): Promise<RedisPatternDeleteResult> {
  const total = { deleted: 0, failed: 0 }
  for (let start = 0; start < keys.length && !stop.aborted; start += SCAN_COUNT) {
    const { deleted, failed } = await deleteKeys(client, keys.slice(start, start + SCAN_COUNT))
    total.deleted += deleted.length
    total.failed += failed.length
  }
  const sample = keys.slice(0, SAMPLE_KEYS)
  return { matched: keys.length, ...total, sample, capped, dryRun: false }
}

export function previewOf(found: FoundKeys, preview: number): RedisPatternDeleteResult {
  const { keys, capped, silentNodes } = found
  const sample = keys.slice(0, SAMPLE_KEYS)
  return {
    matched: keys.length,
    deleted: 0,
    failed: 0,
    sample,
    capped,
    dryRun: true,
    preview,
    ...(silentNodes && { silentNodes }),
  }
}

const commandOf = new WeakMap<RedisClient, 'UNLINK' | 'DEL'>()

async function deleteCommand(client: RedisClient): Promise<'UNLINK' | 'DEL'> {
  const known = commandOf.get(client)
  if (known) return known
  let command: 'UNLINK' | 'DEL' = 'UNLINK'
  try {
    if (client.isCluster) await requireNodeOf(client as Cluster, PROBE_KEY, false)
  } catch {
    return command
  }
  try {
    await send(client, ['UNLINK', PROBE_KEY])
  } catch (error) {
    // Of a cluster, only the node that would hold this key may be lost.
    if (isLost(error) && client.isCluster) return command
    if (isLost(error)) throw error
    if (isRefusal(error, 'unknown command')) command = 'DEL'
  }
  commandOf.set(client, command)
  return command
}

function byOutcome(keys: readonly string[], outcomes: readonly Outcome[]): RedisBulkDeleteResult {
  const result: RedisBulkDeleteResult = { deleted: [], failed: [] }
  keys.forEach((key, index) => {
    const [error] = outcomes[index] ?? [new Error('missing pipeline reply')]
    if (error) result.failed.push({ key, error: error.message || 'command failed' })
    else result.deleted.push(key)
  })
  return result
}
