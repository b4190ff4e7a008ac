// Which PRAGMA of SQLite sets something, and how long does that last?

const comments = /\/\*.*?(?:\*\/|$)|--[^\n]*/gs
const name = /(?:"[^"]*"|'[^']*'|`[^`]*`|\[[^\]]*\]|[\w$]+)/.source
// SQLite sets most pragmas while it reads the statement, and so even when it is only explained.
const pragma = new RegExp(
  `^\\s*(?:explain\\s+(?:query\\s+plan\\s+)?)?pragma\\s*(?:${name}\\s*\\.\\s*)?(${name})\\s*([=(]?)`,
  'i',
)

/** The pragma that a statement sets or calls with an argument, as its name was written. */
export function pragmaWithValue(statement: string): { name: string; sign: string } | undefined {
  const [, quotedName, sign] = pragma.exec(statement.replace(comments, ' ')) ?? []
  if (!quotedName || !sign) return undefined
  return { name: quotedName.replace(/^["'`[]|["'`\]]$/g, ''), sign }
}

/**
 * Returns the name of the setting that a statement gives the connection, and that is gone with it. Undefined for any
 * other statement, and for a setting that SQLite ignores within a transaction.
 */
export function changesConnection(statement: string, inTransaction: boolean): string | undefined {
  const pragma = pragmaWithValue(statement)?.name.toLowerCase() ?? ''
  const isIgnored = inTransaction && (pragma === 'foreign_keys' || pragma === 'journal_mode')
  return connectionSettings.has(pragma) && !isIgnored ? pragma : undefined
}

// These settings last as long as the connection. The other pragmas do something once, or are stored in the
// file.
const connectionSettings = new Set([
  ...['foreign_keys', 'recursive_triggers', 'ignore_check_constraints', 'query_only'],
  ...['legacy_alter_table', 'case_sensitive_like', 'reverse_unordered_selects', 'trusted_schema'],
  ...['journal_mode', 'journal_size_limit', 'locking_mode', 'synchronous', 'secure_delete'],
  ...['fullfsync', 'checkpoint_fullfsync', 'wal_autocheckpoint', 'busy_timeout', 'max_page_count'],
  ...['cache_size', 'cache_spill', 'mmap_size', 'temp_store', 'threads', 'cell_size_check'],
  ...['automatic_index', 'analysis_limit'],
])
