// The question about a statement that failed, and the statement that the answer proposes instead.

import type { RestorableText } from '../../../shared/redaction/redact-to-restore'
import { splitSqlStatements } from '../../../shared/sql/split-statements'
import { clipped } from '../../store/ai/clipped'
import { codeBlocks, withoutCodeBlocks } from './code-blocks'

export const MOST_SQL_SENT = 12_000 // characters
const MOST_ERROR_SENT = 2_000

export interface SqlFix {
  readonly sql: string // without a semicolon at its end, like the failed one
  readonly hasSecrets: boolean // those of the failed statement, which the model did not see
  readonly explanation: string
}

export function fixSqlPrompt({ text, redactIn }: RestorableText, error: string): string {
  const words = clipped(redactIn(error.trim()), MOST_ERROR_SENT)
  const lines = ['This statement failed.', '', 'Error:', words]
  return [...lines, '', 'SQL:', '```sql', clipped(text, MOST_SQL_SENT), '```'].join('\n')
}

/** Reads the proposed statement from the answer. Undefined unless the answer holds exactly one. */
export function readFix(
  answer: string,
  { restore }: RestorableText,
  engine?: string,
): SqlFix | undefined {
  const blocks = codeBlocks(answer)
  const block = blocks.find(({ lang }) => lang === 'sql') ?? blocks.find(({ lang }) => lang === '')
  const [sql, ...others] = splitSqlStatements(block?.code ?? '', engine)
  if (sql === undefined || others.length > 0) return undefined
  const { sql: restored, isWhole } = restore(sql)
  return { sql: restored, hasSecrets: isWhole, explanation: withoutCodeBlocks(answer) }
}

export function isSameStatement(a: string, b: string): boolean {
  return comparable(a) === comparable(b)
}

function comparable(sql: string): string {
  return sql.replaceAll('\r\n', '\n').trim().replace(/;$/, '').trimEnd()
}
