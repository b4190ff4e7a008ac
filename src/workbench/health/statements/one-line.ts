import { redactSqlSecrets } from '../../../shared/redaction/redact-error-text'

/** A statement for a list, where line breaks and indents would be in the way, and passwords in plain sight. */
export function oneLine(sql: string): string {
  return redactSqlSecrets(sql).replace(/\s+/g, ' ').trim()
}
