// Does a node of a cluster answer? One that hangs takes every command and leaves its sender waiting, so it is
// asked first.

import { setTimeout as pause } from 'node:timers/promises'
import type { Cluster, Redis } from 'ioredis'
import { isLost, send, type Word } from './commands'

const ANSWER_MS = 3_000

type NodeState = 'live' | 'lost' | 'silent' // lost: its connection broke

/**
 * The nodes that have not answered in time. Until they answer that question, nobody waits for them again:
 * one screen may ask several times.
 */
const silent = new WeakSet<Redis>()

const asked = new WeakMap<Redis, Promise<NodeState>>() // whoever asks meanwhile gets the same answer

export function nodeState(node: Redis): Promise<NodeState> {
  const underWay = asked.get(node)
  if (underWay) return underWay
  const state = ask(node).finally(() => asked.delete(node))
  asked.set(node, state)
  return state
}

/** Waits longer while bytes arrive, as the answer comes behind a long one to somebody else. */
async function ask(node: Redis): Promise<NodeState> {
  if (silent.has(node)) return 'silent'
  // An error is an answer too.
  const answer = send(node, ['PING']).then(
    (): NodeState => 'live',
    (error: unknown): NodeState => (isLost(error) ? 'lost' : 'live'),
  )
  const bytesRead = () => node.stream?.bytesRead ?? 0
  let received: number
  do {
    received = bytesRead()
    const state = await Promise.race([answer, pause(ANSWER_MS, 'silent' as const, { ref: false })])
    if (state !== 'silent') return state
  } while (bytesRead() !== received)
  silent.add(node)
  void answer.then(() => silent.delete(node))
  return 'silent'
}

/**
 * Throws when the node that holds the key does not answer. A change that was sent to it would be made once
 * it wakes up.
 */
export async function requireNodeOf(cluster: Cluster, key: Word, isChange: boolean): Promise<void> {
  const { Command } = await import('ioredis')
  const address = cluster.slots[new Command('get', [key]).getSlot()]?.[0]
  const node = cluster.nodes('master').find((master) => nodeId(master) === address)
  if (!node || (await nodeState(node)) !== 'silent') return
  const outcome = isChange ? ' Nothing was changed.' : ''
  throw new Error(
    `${address}, the node of the cluster that holds this key, does not answer.${outcome}`,
  )
}

export function nodeId({ options: { host, port } }: Redis): string {
  return `${host ?? ''}:${port ?? ''}`
}
