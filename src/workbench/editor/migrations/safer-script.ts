// Rewrites a blocking change as steps during which applications can go on. Each function returns undefined
// where the text is not certain, or where the steps would not help, as within a transaction, which holds
// every lock to its end.

import { plainIdent } from '../../../shared/sql/postgres-names'
import type { TextEdit } from '../../base/text-edits'
import { insertion, type LintFix } from './finding'
import type { AlterTable, TableConstraint } from './parse-ddl'
import type { ScriptContext } from './script-context'
import type { RelationName } from './token-reader'

export interface StatementCode {
  readonly start: number // behind leading comments
  readonly end: number // before trailing ones
}

/** Adds the constraint as NOT VALID, and validates it in a statement of its own. */
export function validateLater(
  { table, ifExists }: AlterTable,
  { nameText, end }: TableConstraint,
  code: StatementCode,
  script: ScriptContext,
): LintFix | undefined {
  if (!nameText || ifExists || script.inTransaction) return undefined
  const validate = `;\nALTER TABLE ${table.text} VALIDATE CONSTRAINT ${nameText}`
  const edits = [insertion(end, ' NOT VALID'), insertion(code.end, validate)]
  return { label: 'Add NOT VALID, and validate after that', edits }
}

/** A unique index, built while everybody works, and the constraint made of it. */
export function buildIndexFirst(
  { table, ifExists }: AlterTable,
  { kind, name, nameText, start, end, columnsText, plain }: TableConstraint,
  code: StatementCode,
  script: ScriptContext,
): LintFix | undefined {
  if (!nameText || !plain || ifExists || script.inTransaction) return undefined
  const existing = script.existing(table)
  if (!existing || existing.isPartitioned || script.known.ofIndex(name!)) return undefined
  const index = `CREATE UNIQUE INDEX CONCURRENTLY ${nameText} ON ${table.text} ${columnsText};\n`
  const constraint = `CONSTRAINT ${nameText} ${kind.toUpperCase()} USING INDEX ${nameText}`
  const edits: TextEdit[] = [insertion(code.start, index), { start, end, text: constraint }]
  return { label: 'Build the index first, with CONCURRENTLY', edits }
}

/** SET NOT NULL looks at no row when a constraint has proven it before. */
export function proveNotNull(
  { table, actions, ifExists }: AlterTable,
  column: string,
  code: StatementCode,
  script: ScriptContext,
): LintFix | undefined {
  const name = `${table.name}_${column}_filled`
  const fits = new TextEncoder().encode(name).length <= 63
  if (!fits || ifExists || actions.length > 1 || script.inTransaction) return undefined
  const alter = `ALTER TABLE ${table.text}`
  const check = `CHECK (${plainIdent(column)} IS NOT NULL) NOT VALID`
  const before =
    `${alter} ADD CONSTRAINT ${plainIdent(name)} ${check};\n` +
    `${alter} VALIDATE CONSTRAINT ${plainIdent(name)};\n`
  const after = `;\n${alter} DROP CONSTRAINT ${plainIdent(name)}`
  const edits = [insertion(code.start, before), insertion(code.end, after)]
  return { label: 'Prove it first, without blocking', edits }
}

export function addIndex(
  table: RelationName,
  columns: string,
  code: StatementCode,
  script: ScriptContext,
): LintFix | undefined {
  const existing = script.existing(table)
  if (existing && (script.inTransaction || existing.isPartitioned)) return undefined
  const create = existing ? 'CREATE INDEX CONCURRENTLY' : 'CREATE INDEX'
  const edits = [insertion(code.end, `;\n${create} ON ${table.text} (${columns})`)]
  return { label: 'Create the index', edits }
}
