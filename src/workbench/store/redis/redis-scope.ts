// What do the counts and answers of a Redis connection stand for? Behind a forwarded port, or beside a dead node, only
// a part of a cluster is seen, and nothing may look as if it were the whole.

import type { Session } from '../session/session'
import { useSession } from '../use-session'
import { parseRedisDb } from '../slices/redis-slice'

/** Text that follows a count, such as " on 1 of 3 nodes". Empty when nothing is missing. */
export function redisScope({ redisOverview }: Pick<Session, 'redisOverview'>): string {
  const { partOf } = redisOverview ?? {}
  return partOf ? ` on ${partOf.nodes} of ${partOf.allNodes} nodes` : ''
}

/**
 * Waits for an answer. If nodes did not take part in it, reads the overview again first, so that
 * `redisScope` knows of them.
 */
export async function withScope<Answer extends { silentNodes?: readonly string[] | undefined }>(
  answering: Promise<Answer>,
): Promise<Answer> {
  const answer = await answering
  if (answer.silentNodes) await useSession.getState().refreshRedisOverview()
  return answer
}

/** What the user has to know before reading any counts or answers; null when there is nothing to say. */
export function redisScopeNote({
  redisOverview,
  activeConfig,
}: Pick<Session, 'redisOverview' | 'activeConfig'>): string | null {
  const { partOf, mode, silentNodes = [] } = redisOverview ?? {}
  const silence = silentNodes.length > 0 ? ` (no answer from ${silentNodes.join(', ')})` : ''
  const wantedDb = parseRedisDb(activeConfig?.database ?? '')
  const notes = [
    partOf &&
      `Only ${partOf.nodes} of the ${partOf.allNodes} nodes of this cluster can be reached${silence}. The keys of the others are not listed, counted or deleted.`,
    mode === 'cluster' &&
      wantedDb !== 0 &&
      `A cluster has only database 0, and the connection asks for ${wantedDb}.`,
  ].filter(Boolean)
  return notes.length > 0 ? notes.join(' ') : null
}
