// Who waits for whom?
//
// The server names everybody who stands before a session in the queue for a lock, not only the next one. Drawn as
// it is, a queue of thirty would branch into a billion ways. So a session stands below those right before it, and
// what waits behind it is listed once.

import type { HolderId, PreparedTransaction, ServerSession } from './server-session'

export interface LockNode {
  readonly id: HolderId
  readonly session: ServerSession | undefined // missing for other processes, such as an autovacuum
  readonly prepared: PreparedTransaction | undefined
  readonly blockers: ReadonlySet<HolderId>
  readonly waiters: ReadonlySet<HolderId>
}

export type LockGraph = ReadonlyMap<HolderId, LockNode>

export interface LockTreeRow {
  readonly key: string // of the place in the tree: a session that waits for two others is listed below both
  readonly depth: number // 0 for a root of the tree
  readonly node: LockNode
}

export function lockGraph(sessions: readonly ServerSession[]): LockGraph {
  const sessionOf = new Map(sessions.map((session) => [session.pid, session]))
  const preparedOf = new Map(
    sessions.flatMap(({ prepared }) => prepared).map((one) => [one.gid, one]),
  )
  const graph = new Map<HolderId, LockNode & Links>()

  function nodeOf(id: HolderId): Links {
    const known = graph.get(id)
    if (known) return known
    const session = typeof id === 'number' ? sessionOf.get(id) : undefined
    const prepared = typeof id === 'string' ? preparedOf.get(id) : undefined
    const node = {
      id,
      session,
      prepared,
      blockers: new Set<HolderId>(),
      waiters: new Set<HolderId>(),
    }
    graph.set(id, node)
    return node
  }

  for (const { pid, blockedBy } of sessions) {
    for (const blocker of blockedBy) {
      nodeOf(pid).blockers.add(blocker)
      nodeOf(blocker).waiters.add(pid)
    }
  }
  return graph
}

interface Links {
  readonly blockers: Set<HolderId>
  readonly waiters: Set<HolderId>
}

/** The session, all that it waits for and all that wait for it. */
export function blockingChain(graph: LockGraph, id: HolderId | null): ReadonlySet<HolderId> {
  if (id === null || !graph.has(id)) return new Set()
  return new Set([...reached(graph, id, 'blockers'), ...reached(graph, id, 'waiters')])
}

function reached(
  graph: LockGraph,
  start: HolderId,
  direction: 'blockers' | 'waiters',
): Set<HolderId> {
  const found = new Set([start])
  for (const id of found) graph.get(id)?.[direction].forEach((next) => found.add(next))
  return found
}

export function countWaiting(graph: LockGraph): number {
  return [...graph.values()].filter(({ blockers }) => blockers.size > 0).length
}

/**
 * Lists each session that waits for nobody, and below it those that wait for it. Of sessions that wait for
 * each other in a circle, any may be the root.
 */
export function lockTree(graph: LockGraph): LockTreeRow[] {
  const behind = new Map<HolderId, HolderId[]>()
  for (const node of graph.values()) {
    for (const blocker of nextBefore(graph, node)) {
      behind.set(blocker, [...(behind.get(blocker) ?? []), node.id])
    }
  }
  const rows: LockTreeRow[] = []
  const listed = new Set<HolderId>()

  function list(root: HolderId): void {
    const waiting: Place[] = [{ id: root, depth: 0 }]
    for (let place = waiting.pop(); place; place = waiting.pop()) {
      const { id, depth, above } = place
      rows.push({ key: `${above?.id ?? ''}>${id}`, depth, node: graph.get(id)! })
      if (listed.has(id)) continue
      listed.add(id)
      const followers = (behind.get(id) ?? []).sort(preparedFirst).reverse()
      for (const follower of followers) {
        if (!isAbove(follower, place))
          waiting.push({ id: follower, depth: depth + 1, above: place })
      }
    }
  }

  const ids = [...graph.keys()].sort(preparedFirst)
  ids.filter((id) => graph.get(id)!.blockers.size === 0).forEach(list)
  for (const id of ids) if (!listed.has(id)) list(id)
  return rows
}

interface Place {
  readonly id: HolderId
  readonly depth: number
  readonly above?: Place
}

function isAbove(id: HolderId, place: Place): boolean {
  for (let at: Place | undefined = place; at; at = at.above) if (at.id === id) return true
  return false
}

/** Returns the direct blockers of a session: those for which none of its other blockers waits. */
function nextBefore(graph: LockGraph, { blockers }: LockNode): ReadonlySet<HolderId> {
  const next = new Set(blockers)
  const unseen = new Set(blockers)
  const blockersOf = (id: HolderId) => graph.get(id)!.blockers
  while (next.size > 1 && unseen.size > 0) {
    // The last in the queue waits for all others, which settles most queues in one step.
    let last: HolderId | undefined
    for (const id of unseen) {
      if (last === undefined || blockersOf(id).size > blockersOf(last).size) last = id
    }
    if (last === undefined) break
    unseen.delete(last)
    for (const earlier of blockersOf(last)) {
      if (blockersOf(earlier).has(last)) continue
      next.delete(earlier)
      unseen.delete(earlier)
    }
  }
  return next
}

/** Prepared transactions first: they never end by themselves. */
function preparedFirst(a: HolderId, b: HolderId): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b
  if (typeof a === 'string' && typeof b === 'string') return a < b ? -1 : 1
  return typeof a === 'string' ? -1 : 1
}
