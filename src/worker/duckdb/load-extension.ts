// Extensions of DuckDB that do not come with it. They are downloaded once, and only when the user has agreed.

import { errorWithCode } from '../../shared/errors/error-code'
import { duckdbError, friendlyError } from './duckdb-error'

const HOST = 'extensions.duckdb.org'

const extensions = {
  excel: { title: 'Excel', missing: 'EXCEL_EXTENSION_MISSING' },
  postgres: { title: 'Postgres', missing: 'POSTGRES_EXTENSION_MISSING' },
} as const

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
      const message = `DuckDB's ${title} extension is not installed. It is a one-time download from ${HOST} (${reason}).`
      throw errorWithCode(missing, message, { cause: error })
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
