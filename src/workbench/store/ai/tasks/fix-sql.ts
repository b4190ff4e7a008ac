// The question about a statement that failed, and the statement that the answer proposes instead.

import { splitSqlStatements } from '../../../../shared/sql/split-statements'
import { clipped } from './clipped'
import { codeBlocks, withoutCodeBlocks } from './code-blocks'

export const MOST_SQL_SENT = 12_000 // characters
const MOST_ERROR_SENT = 2_000

export interface SqlFix {
  readonly sql: string // without a semicolon at its end, like the failed one
  readonly explanation: string
}

export function fixSqlPrompt(sql: string, error: string): string {
  const lines = ['This statement failed.', '', 'Error:', clipped(error.trim(), MOST_ERROR_SENT)]
  return [...lines, '', 'SQL:', '```sql', clipped(sql, MOST_SQL_SENT), '```'].join('\n')
}

/** Undefined when the answer holds anything but one statement. */
export function readFix(answer: string, engine?: string): SqlFix | undefined {
  const blocks = codeBlocks(answer)
  const block = blocks.find(({ lang }) => lang === 'sql') ?? blocks.find(({ lang }) => lang === '')
  const [sql, ...others] = splitSqlStatements(block?.code ?? '', engine)
  if (sql === undefined || others.length > 0) return undefined
  return { sql, explanation: withoutCodeBlocks(answer) }
}

export function isSameStatement(a: string, b: string): boolean {
  return comparable(a) === comparable(b)
}

function comparable(sql: string): string {
  return sql.replaceAll('\r\n', '\n').trim().replace(/;$/, '').trimEnd()
}
