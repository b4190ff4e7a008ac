// Which engines have a health screen, and what does its title say? Only this table is loaded when the
// application starts; the screens are fetched when they are shown.

import type { ComponentType } from 'react'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { lazyNamed } from '../ui/lazy-named'

export interface HealthScreenProps {
  /** Grows when the user asks for all checks again. Each screen runs its checks when it is first shown, too. */
  readonly refreshes: number
}

interface HealthScreen {
  readonly meta: string // beside the screen's title
  readonly Sections: ComponentType<HealthScreenProps>
}

export const healthScreens: Readonly<Partial<Record<ConnectionEngine, HealthScreen>>> = {
  postgres: {
    meta: 'Postgres: activity, queries, indexes, vacuum. Read-only checks on the aux connection.',
    Sections: lazyNamed(() => import('./postgres/postgres-health'), 'PostgresHealth'),
  },
  redis: {
    meta: 'Redis: memory, big keys, latency, clients. Sampling uses SCAN.',
    Sections: lazyNamed(() => import('./redis/redis-health'), 'RedisHealth'),
  },
  opensearch: {
    meta: 'OpenSearch: cluster health, allocation, disks. Read-only requests.',
    Sections: lazyNamed(() => import('./opensearch/opensearch-health'), 'OpenSearchHealth'),
  },
}
