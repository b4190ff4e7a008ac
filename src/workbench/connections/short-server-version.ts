// The server's version in two words: "PostgreSQL 16.2", "MariaDB 10.11". Servers tell theirs with build and
// platform, or as a bare number.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { ENGINES, opensFile } from '../../shared/engines/engine-facts'

const MOST_CHARS = 32

export function shortServerVersion(
  full: string | null | undefined,
  engine: ConnectionEngine = 'postgres',
): string {
  if (!full) return ENGINES[engine].label
  const [banner] = /^PostgreSQL\s+[\d.]+/.exec(full) ?? []
  if (banner) return banner
  const [, product, version] = /^(MySQL|MariaDB|ClickHouse)\s+(\d+\.\d+)/i.exec(full) ?? []
  if (product) return `${/^c/i.test(product) ? 'ClickHouse' : product} ${version}`
  if (/^\d/.test(full)) {
    const [number = ''] = full.split(/\s/)
    const [majorMinor] = (opensFile(engine) && /^\d+\.\d+/.exec(number)) || [number]
    return `${ENGINES[engine].label} ${majorMinor}`
  }
  return full.length > MOST_CHARS ? `${full.slice(0, MOST_CHARS)}…` : full
}
