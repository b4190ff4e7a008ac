// SQL laid out for reading, in the dialect of the open connection. What the formatter would change beyond the
// layout stays as it was written.

import type { SqlLanguage } from 'sql-formatter'
import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { logger } from '../log/logger'
import { layoutTokens, saysTheSame } from './layout-tokens'
import { readsAsName } from './reads-as-name'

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

/** Gives back the text itself when it cannot be read as SQL, or would say something else. */
export async function formatSql(
  sql: unknown,
  engine: ConnectionEngine = 'postgres',
): Promise<string> {
  if (typeof sql !== 'string') return ''
  if (sql.trim() === '') return sql
  const { format } = await import('sql-formatter') // slow to load, and seldom needed
  try {
    const formatted = format(sql, {
      language: dialects[engine] ?? 'postgresql',
      keywordCase: 'upper',
      indentStyle: 'standard',
      logicalOperatorNewline: 'before',
      tabWidth: 2,
      paramTypes: { custom: VARIABLES },
    })
    return sameSql(sql, formatted, engine) ?? sql
  } catch (error) {
    // Its message would quote the statement, and with it the user's data.
    logger.warn('[ketrel] sql format failed:', error instanceof Error ? error.name : typeof error)
    return sql
  }
}

/** The new layout with the names as they were; undefined when more than the layout has changed. */
function sameSql(sql: string, formatted: string, engine: ConnectionEngine): string | undefined {
  const before = layoutTokens(sql, engine)
  const after = layoutTokens(formatted, engine)
  if (!before || !after || !saysTheSame(before, after, engine)) return undefined
  if (engine === 'postgres') return formatted // it reads plain names without regard to case
  let out = ''
  let copied = 0
  let afterKeyword = false
  for (const [index, { kind, text, start }] of after.entries()) {
    const written = before[index]!.text
    const isKeyword: boolean =
      kind === 'word' && text !== text.toLowerCase() && !readsAsName(before, index, afterKeyword)
    afterKeyword = isKeyword
    if (kind !== 'word' || text === written || isKeyword) continue
    out += formatted.slice(copied, start) + written
    copied = start + text.length
  }
  return out + formatted.slice(copied)
}
