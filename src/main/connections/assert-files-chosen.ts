import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { assertDuckdbConfigAllowed } from './data-files'
import { assertSqlitePathAllowed } from './sqlite-files'

/** Throws when a SQLite or DuckDB connection names a file that the user did not choose. */
export async function assertFilesChosen(
  config: ConnectionConfig,
  savedDatabase: string | undefined,
): Promise<void> {
  if (config.engine === 'sqlite') await assertSqlitePathAllowed(config.database, savedDatabase)
  if (config.engine === 'duckdb') await assertDuckdbConfigAllowed(config, savedDatabase)
}
