// Describes a Redis server or an OpenSearch cluster to the model. For SQL databases, it gets the schema instead.

import type { OsOverview } from '../../../shared/opensearch/records'
import type { RedisOverview, RedisScanResult } from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import type { Session } from '../session/session'

/**
 * These caps shorten only the lists. The totals beside them are taken before the cut, so they
 * still count every database and every index.
 */
const MAX_INDICES = 12
const MAX_DATABASES = 4
const MAX_KEYS = 12

/** Returns undefined while no overview is loaded. */
export function engineContext({
  activeConfig,
  osOverview,
  redisOverview,
  redisKeys,
}: Pick<Session, 'activeConfig' | 'osOverview' | 'redisOverview' | 'redisKeys'>):
  string | undefined {
  const engine = activeConfig?.engine
  // A Redis connection whose overview is not loaded yet falls through to the next line, whose
  // engine test fails and gives undefined.
  if (engine === 'redis' && redisOverview) return redisContext(redisOverview, redisKeys)
  return engine === 'opensearch' && osOverview ? clusterContext(osOverview) : undefined
}

function redisContext(
  { redisVersion, role, mode, keyspace }: RedisOverview,
  listed: RedisScanResult | null,
): string {
  // Adds up all databases, also those past MAX_DATABASES: six with 1,000 keys each make 6,000 in
  // total, but get only four lines. A sum of zero drops the line.
  const total = keyspace.reduce((sum, { keys }) => sum + keys, 0)
  // A null listing becomes an empty sample, which also leaves out the heading for it.
  const sample = listed?.keys.slice(0, MAX_KEYS) ?? []
  return [
    `version: ${redisVersion}`,
    `role: ${role}`,
    `mode: ${mode}`,
    ...(total > 0 ? [`total keys: ${total.toLocaleString()}`] : []),
    ...keyspace
      .slice(0, MAX_DATABASES)
      .map(
        ({ db, keys, expires }) =>
          `db${db}: ${keys.toLocaleString()} keys (${expires.toLocaleString()} with TTL)`,
      ),
    ...(sample.length > 0 ? ['sample keys:'] : []),
    ...sample.map(({ key, type }) => `  ${displayRedisKey(key)} (${type})`),
  ].join('\n')
}

function clusterContext({
  clusterName,
  distribution,
  version,
  health,
  ...rest
}: OsOverview): string {
  const { nodes, indices } = rest
  // toSorted works on a copy, so the array held by the session keeps its order; sort would
  // rearrange it in place.
  const largest = indices.toSorted((a, b) => b.docsCount - a.docsCount).slice(0, MAX_INDICES)
  // Name-only indices are listed without count and health. Inside the map callback, health is that
  // of the index and hides the cluster's.
  return [
    `cluster: ${clusterName}`,
    `${distribution} v${version}`,
    `health: ${health}`,
    `${nodes} node(s) · ${indices.length} indices`,
    ...(largest.length > 0 ? ['top indices:'] : []),
    ...largest.map(({ index, isNameOnly, docsCount, health }) =>
      isNameOnly ? `  ${index}` : `  ${index} — ${docsCount.toLocaleString()} docs, ${health}`,
    ),
  ].join('\n')
}
