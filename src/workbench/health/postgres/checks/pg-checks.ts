// All checks of a PostgreSQL server, in the order in which they run.

import type { PgCheck } from '../pg-check'
import { autovacuum } from './autovacuum'
import { cacheHits } from './cache-hits'
import { connections } from './connections'
import { duplicateIndexes } from './duplicate-indexes'
import { indexBloat } from './index-bloat'
import { invalidIndexes } from './invalid-indexes'
import { longSessions } from './long-sessions'
import { replicationLag } from './replication-lag'
import { replicationSlots } from './replication-slots'
import { sequentialScans } from './sequential-scans'
import { databaseSizes, largestTables } from './sizes'
import { tableBloat } from './table-bloat'
import { unindexedForeignKeys } from './unindexed-foreign-keys'
import { unusedIndexes } from './unused-indexes'
import { vacuum } from './vacuum'
import { wraparound } from './wraparound'

/**
 * Gathers the check objects of the neighbouring modules into one typed list. Checks that share a
 * tile stand side by side here: replicationSlots with replicationLag, and sequentialScans with
 * unindexedForeignKeys. Importing a check does not put it on the list, so a new one needs an
 * import and an entry, and the place of that entry decides when it runs.
 */
export const PG_CHECKS: readonly PgCheck[] = [
  cacheHits,
  connections,
  longSessions,
  replicationSlots,
  replicationLag,
  databaseSizes,
  largestTables,
  unusedIndexes,
  duplicateIndexes,
  invalidIndexes,
  sequentialScans,
  unindexedForeignKeys,
  vacuum,
  wraparound,
  autovacuum,
  tableBloat,
  indexBloat,
]
