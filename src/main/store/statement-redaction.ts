// What the history and the audit log may keep of a statement. An INSERT without column names only shows its
// password to who knows the table, so the structure that the page has read is remembered here.

import {
  redactUnnamedPasswords,
  passwordTables,
  type PasswordTable,
} from '../../shared/redaction/redact-unnamed-passwords'
import { redactSqlSecrets } from '../../shared/redaction/redact-error-text'
import { SECRET_TO_FILL_IN } from '../../shared/redaction/secret-to-fill-in'
import { ownerKey } from '../../shared/schema/relation-key'
import type { StatementRedaction } from './store'

export function createStatementRedaction(): StatementRedaction {
  const known = new Map<string, readonly PasswordTable[]>() // by connection
  return {
    learnColumns(connectionId, columns) {
      const read = new Set(columns.map(ownerKey))
      const others = known.get(connectionId)?.filter((table) => !read.has(table.key)) ?? []
      known.set(connectionId, [...others, ...passwordTables(columns)])
    },
    redactStatement(connectionId, sql) {
      const tables = known.get(connectionId ?? '') ?? []
      // Marked at once: where the table is not known any more, mere stars would later be run as the password.
      return redactSqlSecrets(redactUnnamedPasswords(sql, tables, SECRET_TO_FILL_IN))
    },
  }
}
