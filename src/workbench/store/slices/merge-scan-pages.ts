// The keys of all pages as one list. A scan may name a key more than once, within a page and across pages.

import type { RedisScanResult } from '../../../shared/redis/records'

const knownKeys = new WeakMap<RedisScanResult['keys'], Set<string>>() // of the newest list, which only grows

export function mergeScanPages(
  listed: RedisScanResult | null,
  page: RedisScanResult,
): RedisScanResult {
  const before = listed?.keys ?? []
  const known = knownKeys.get(before) ?? new Set(before.map(({ key }) => key))
  const fresh = page.keys.filter(({ key }) => !known.has(key) && known.add(key))
  const keys = [...before, ...fresh]
  knownKeys.delete(before)
  knownKeys.set(keys, known)
  return {
    ...page,
    keys,
    scanned: (listed?.scanned ?? 0) + fresh.length,
    iterations: (listed?.iterations ?? 0) + (page.iterations ?? 0),
  }
}
