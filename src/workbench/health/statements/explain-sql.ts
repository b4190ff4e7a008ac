import { leadingKeyword } from '../../../shared/sql/sql-skeleton'

const PLANNED = /^(?:select|insert|update|delete|merge|with|values|table|declare)$/

/**
 * Whether the server can show a plan of the statement. It also tracks some without one, such as BEGIN, and
 * plans placeholders only from version 16 on.
 */
export function canExplain(query: string, plansPlaceholders: boolean): boolean {
  if (!PLANNED.test(leadingKeyword(query))) return false
  return plansPlaceholders || !hasPlaceholders(query)
}

/** Returns the statement that shows the plan. Tracked statements have placeholders in place of values. */
export function explainSql(query: string): string {
  const statement = query.trim().replace(/(?<![;\s])[;\s]+$/, '')
  return `EXPLAIN ${hasPlaceholders(statement) ? '(GENERIC_PLAN) ' : ''}${statement};`
}

function hasPlaceholders(query: string): boolean {
  return /\$\d/.test(query)
}
