// Extensions of DuckDB that do not come with it. They are downloaded once, and only when the user has agreed.

import {
  DUCKDB_EXCEL_EXTENSION_MISSING,
  DUCKDB_PG_EXTENSION_MISSING,
} from '../../shared/data-files/data-file-kind'
import { duckdbError, friendlyError } from './duckdb-error'

const HOST = 'extensions.duckdb.org'

const extensions = {
  excel: { title: 'Excel', missing: DUCKDB_EXCEL_EXTENSION_MISSING },
  postgres: { title: 'Postgres', missing: DUCKDB_PG_EXTENSION_MISSING },
}

export async function loadExtension(
  run: (sql: string) => Promise<unknown>,
  name: keyof typeof extensions,
  mayInstall = false,
): Promise<void> {
  const { title, missing } = extensions[name]
  try {
    await run(`LOAD ${name}`)
  } catch (error) {
    if (!mayInstall) {
      const reason = shortReason(error)
      throw duckdbError(`${missing}. It is a one-time download from ${HOST} (${reason}).`)
    }
    try {
      await run(`INSTALL ${name}`)
      await run(`LOAD ${name}`)
    } catch (failure) {
      const reason = shortReason(failure)
      throw duckdbError(`Could not download DuckDB's ${title} extension (${reason}).`)
    }
  }
}

/**
 * Returns the first line of the reason, which fits between parentheses. Below it, DuckDB gives advice for
 * its own console.
 */
function shortReason(error: unknown): string {
  return friendlyError(error).split('\n', 1)[0]!.replace(/\.$/, '')
}
