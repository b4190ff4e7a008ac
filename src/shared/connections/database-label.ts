// Which database is this connection about, in a word or two?

import { baseName } from '../data-files/data-file-kind'
import type { ConnectionConfig } from './connection-config'

/** Empty when the connection names none. */
export function databaseLabel({ engine, database, duckdb }: ConnectionConfig): string {
  if (engine === 'sqlite') return baseName(database)
  if (engine !== 'duckdb') return database
  if (database && database !== ':memory:') return baseName(database)
  const [file, ...others] = duckdb?.files ?? []
  if (file === undefined) return 'in-memory'
  return others.length === 0 ? baseName(file) : `${others.length + 1} files`
}
