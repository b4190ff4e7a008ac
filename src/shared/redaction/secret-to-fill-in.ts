// SQL whose secrets were hidden may come back to be run: from the history, or in the assistant's answer. With
// mere stars in their place it would set those as the password. The mark says what to do, and keeps a text
// from running wherever it was copied to.

import type { SchemaColumn } from '../schema/schema-info'
import { redactComparedValues } from './redact-compared-values'
import { redactUnnamedPasswords, passwordTables } from './redact-unnamed-passwords'
import { redactSqlSecrets } from './redact-error-text'

/** Without blanks, quotes and signs of URLs, so that it is hidden as a whole wherever a secret is. */
export const SECRET_TO_FILL_IN = '***FILL-IN***'

/** Puts the mark in place of each secret, and of the stars that an earlier redaction left. */
export function markSecrets(sql: string): string {
  return redactSqlSecrets(sql, SECRET_TO_FILL_IN)
}

/**
 * Does the same for a model, and also hides a password that a column is compared with. The columns of the
 * schema show which value of an INSERT without names is one.
 */
export function markSecretsForModel(sql: string, columns: readonly SchemaColumn[] = []): string {
  const named = redactUnnamedPasswords(sql, passwordTables(columns), SECRET_TO_FILL_IN)
  return redactComparedValues(markSecrets(named), SECRET_TO_FILL_IN)
}

/** Why the text must not run yet; null when it may. */
export function unfilledSecretReason(sql: string): string | null {
  const mark = /\*{3}FILL-IN(?:-\d+)?\*{3}/.exec(sql)?.[0]
  if (mark === undefined) return null
  return `A secret was hidden here. Write it in place of ${mark}, then run the statement again.`
}
