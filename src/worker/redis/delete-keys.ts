// Deletes one key, a list of keys, or all that match a pattern. UNLINK frees the memory in the background,
// where the server knows it.

import type { Redis } from 'ioredis'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import type { RedisBulkDeleteResult, RedisPatternDeleteResult } from '../../shared/redis/records'
import { isLost, keyWord, send, sendAll, type Outcome, type RedisClient } from './commands'
import { isRefusal } from './is-refusal'
import { scanStep } from './scan-keys'

const SCAN_COUNT = 1_000
const SAMPLE_KEYS = 20
const PROBE_KEY = '__ketrel_unlink_probe__'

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
    send(client, [command, word]).then(
      (reply): Outcome => [null, reply],
      (error: Error): Outcome => [error],
    ),
  )
  return byOutcome(keys, await Promise.all(outcomes))
}

type PatternRequest = Pick<WorkerRequestOf<'redisDeleteByPattern'>, 'match' | 'dryRun' | 'limit'>

/** Stopped, it resolves to what was done until then. */
export async function deleteByPattern(
  nodes: readonly Redis[],
  { match, dryRun, limit }: PatternRequest,
  stop: AbortSignal,
): Promise<RedisPatternDeleteResult> {
  const total = { matched: 0, deleted: 0, failed: 0, capped: false, dryRun }
  const sample: string[] = []
  const seen = new Set<string>()
  for (const node of nodes) {
    let cursor = '0'
    do {
      if (stop.aborted) return { ...total, sample }
      const step = await scanStep(node, cursor, { match, count: SCAN_COUNT })
      cursor = step.cursor
      const fresh = [...new Set(step.keys)].filter((key) => !seen.has(key))
      for (const key of fresh) seen.add(key)
      const batch = fresh.slice(0, limit - total.matched)
      total.matched += batch.length
      sample.push(...batch.slice(0, SAMPLE_KEYS - sample.length))
      if (!dryRun) {
        const { deleted, failed } = await deleteKeys(node, batch)
        total.deleted += deleted.length
        total.failed += failed.length
      }
      if (total.matched >= limit) {
        const isOver = cursor === '0' && fresh.length === batch.length && node === nodes.at(-1)
        total.capped = !isOver
        return { ...total, sample }
      }
    } while (cursor !== '0')
  }
  return { ...total, sample }
}

const commandOf = new WeakMap<RedisClient, 'UNLINK' | 'DEL'>()

async function deleteCommand(client: RedisClient): Promise<'UNLINK' | 'DEL'> {
  const known = commandOf.get(client)
  if (known) return known
  let command: 'UNLINK' | 'DEL' = 'UNLINK'
  try {
    await send(client, ['UNLINK', PROBE_KEY])
  } catch (error) {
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
