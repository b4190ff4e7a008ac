// The keys of all pages as one list. A scan may name a key more than once, within a page and across pages.

import type { RedisScanResult } from '../../../shared/redis/records'

export function mergeScanPages(
  listed: RedisScanResult | null,
  page: RedisScanResult,
): RedisScanResult {
  const known = new Set(listed?.keys.map(({ key }) => key))
  const fresh = page.keys.filter(({ key }) => !known.has(key) && known.add(key))
  return {
    ...page,
    keys: [...(listed?.keys ?? []), ...fresh],
    scanned: (listed?.scanned ?? 0) + fresh.length,
    iterations: (listed?.iterations ?? 0) + (page.iterations ?? 0),
  }
}
