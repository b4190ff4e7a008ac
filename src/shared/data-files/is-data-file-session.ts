// Was this connection made from picked or dropped files? Such a one is never saved: its files can only be
// opened again by picking them.

import type { ConnectionConfig } from '../connections/connection-config'

export const DATA_FILE_SESSION_PREFIX = 'duckdb-'

export function isDataFileSession({ engine, id }: Pick<ConnectionConfig, 'engine' | 'id'>) {
  return engine === 'duckdb' && id.startsWith(DATA_FILE_SESSION_PREFIX)
}
