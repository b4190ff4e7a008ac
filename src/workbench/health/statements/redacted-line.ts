import { redactSqlSecrets } from '../../../shared/redaction/redact-error-text'

/** Writes a statement on one line, for lists, and hides the passwords in it. */
export function redactedLine(sql: string): string {
  return redactSqlSecrets(sql).replace(/\s+/g, ' ').trim()
}
