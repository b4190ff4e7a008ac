// Side reads share the connection of the user. What may they not run, although it changes no data?

import { leadingKeyword } from '../../shared/sql/sql-skeleton'
import { pragmaWithValue } from '../../shared/sql/sqlite-pragma'

// These act on the connection. A ROLLBACK, for example, would undo changes that the user has not committed
// yet.
const connectionStatements = new Set([
  'ATTACH',
  'DETACH',
  'REINDEX',
  'VACUUM',
  'BEGIN',
  'COMMIT',
  'END',
  'ROLLBACK',
  'SAVEPOINT',
  'RELEASE',
])

// The argument of these names what they read. That of any other pragma is a new setting.
const readPragmas = new Set([
  'table_info',
  'table_xinfo',
  'table_list',
  'index_list',
  'index_info',
  'index_xinfo',
  'foreign_key_list',
  'foreign_key_check',
  'integrity_check',
  'quick_check',
  'database_list',
  'collation_list',
  'function_list',
  'module_list',
  'pragma_list',
  'compile_options',
])

/**
 * Returns the refusal; undefined when the statement may run. SQLite itself has to find that it only reads.
 */
export function sqliteReadRefusal(statement: string): string | undefined {
  const command = leadingKeyword(statement, 'sqlite').toUpperCase()
  if (connectionStatements.has(command)) return `rejected: ${command} is not allowed here`
  const change = pragmaChange(statement)
  return change && `rejected: ${change} changes the connection`
}

function pragmaChange(statement: string): string | undefined {
  const found = pragmaWithValue(statement)
  if (!found) return undefined
  if (found.sign === '=') return `PRAGMA ${found.name} = …`
  return readPragmas.has(found.name.toLowerCase()) ? undefined : `PRAGMA ${found.name}(…)`
}
