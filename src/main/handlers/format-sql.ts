// SQL laid out for reading, in the dialect of the open connection.

import type { SqlLanguage } from 'sql-formatter'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { logger } from '../log/logger'

const dialects: Partial<Record<ConnectionEngine, SqlLanguage>> = {
  mysql: 'mysql',
  sqlite: 'sqlite',
  duckdb: 'duckdb',
  clickhouse: 'clickhouse',
}

// :name, :'name' and $name stay whole. Otherwise the text is refused, or its variables are glued to the word
// before them, where they are none. After a value a colon separates, as in items[1:n].
const VARIABLES = [
  { regex: String.raw`(?<![\w$'"\x60)\]:]):(?:[A-Za-z_]\w*|'[A-Za-z_]\w*')` },
  { regex: String.raw`\$[A-Za-z_]\w*(?![\w$])` },
]

/** Gives back the text itself when it cannot be read as SQL. */
export async function formatSql(
  sql: unknown,
  engine: ConnectionEngine = 'postgres',
): Promise<string> {
  if (typeof sql !== 'string') return ''
  if (sql.trim() === '') return sql
  const { format } = await import('sql-formatter') // slow to load, and seldom needed
  try {
    return format(sql, {
      language: dialects[engine] ?? 'postgresql',
      keywordCase: 'upper',
      indentStyle: 'standard',
      logicalOperatorNewline: 'before',
      tabWidth: 2,
      paramTypes: { custom: VARIABLES },
    })
  } catch (error) {
    // Its message would quote the statement, and with it the user's data.
    logger.warn('[ketrel] sql format failed:', error instanceof Error ? error.name : typeof error)
    return sql
  }
}
