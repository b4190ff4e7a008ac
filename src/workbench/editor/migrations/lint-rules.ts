// What does the migration linter look for? The settings list these rules, in this order, so that each can be
// muted there.

import type { LintSeverity } from '../../../shared/settings/settings-shape'

/**
 * The array is declared as const and built through rule, so each id keeps its literal type and the
 * types below can be read off the table. An entry added here joins LintRuleId and LINT_RULE_IDS by
 * itself, while an id that is renamed stops compiling wherever its old literal is used as a
 * LintRuleId.
 */
export const LINT_RULES = [
  rule('create-index-non-concurrent', 'error', 'CREATE INDEX without CONCURRENTLY'),
  rule(
    'create-unique-index-non-concurrent',
    'error',
    'Unique index / constraint built while blocking writes',
  ),
  rule('drop-index-non-concurrent', 'warn', 'DROP INDEX without CONCURRENTLY'),
  rule('add-column-volatile-default', 'error', 'ADD COLUMN forces a table rewrite'),
  rule('add-column-not-null-no-default', 'error', 'ADD COLUMN … NOT NULL without a default'),
  rule('set-not-null', 'warn', 'SET NOT NULL scans the whole table'),
  rule('change-column-type', 'error', 'ALTER COLUMN TYPE rewrites the table'),
  rule('add-foreign-key-not-valid', 'error', 'ADD FOREIGN KEY without NOT VALID'),
  rule('fk-missing-index', 'warn', 'Foreign key columns have no index'),
  rule('add-check-not-valid', 'error', 'ADD CONSTRAINT CHECK without NOT VALID'),
  rule('rename-column', 'warn', 'RENAME COLUMN breaks running applications'),
  rule('rename-table', 'warn', 'RENAME TABLE breaks running applications'),
  rule('drop-column', 'warn', 'DROP COLUMN is destructive'),
  rule('drop-table', 'warn', 'DROP TABLE is destructive'),
  rule('vacuum-full-cluster', 'error', 'VACUUM FULL / CLUSTER rewrites the table'),
  rule('truncate', 'warn', 'TRUNCATE removes all rows'),
  rule('change-primary-key', 'error', 'Changing a primary key'),
  rule('missing-lock-timeout', 'info', 'No lock_timeout set'),
  rule('concurrently-in-transaction', 'error', 'CONCURRENTLY inside a transaction block'),
] as const

export type LintRule = (typeof LINT_RULES)[number]
export type LintRuleId = LintRule['id']

export const LINT_RULE_IDS: readonly LintRuleId[] = LINT_RULES.map(({ id }) => id)

/**
 * The assertion holds because LintRuleId admits only ids from the table. A plain string cast to
 * that type, such as an id from stored data, would get past the compiler and yield undefined here.
 */
export function lintRule(id: LintRuleId): LintRule {
  return LINT_RULES.find((rule) => rule.id === id)!
}

/**
 * Id is a type parameter so that the literal is inferred instead of string. Being a function
 * declaration, it is hoisted, which lets LINT_RULES call it further up while the module loads.
 */
function rule<Id extends string>(id: Id, severity: LintSeverity, title: string) {
  return { id, severity, title } as const
}
