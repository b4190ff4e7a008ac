// Redacts the texts and numbers of a query plan that do not stand in the statement. For a row that is found by its key,
// and for a subquery, a server writes the stored values into the conditions of the plan.

import { searchReleased } from './search-released'

const LITERALS = /'(?:[^'\\]|''|\\[^])*(?:'|$)|(?<![\p{L}\p{N}_$.])\d[\p{L}\p{N}.]*/gu

export function redactUnwrittenLiterals(conditions: string, sql: string): string {
  return redactUnwritten(conditions, sql, LITERALS)
}

/** In a whole plan, most numbers are costs and counts of rows. Those of a condition stand behind its operator. */
const LITERALS_OF_PLAN =
  /'(?:[^'\\]|''|\\[^])*(?:'|$)|(?<=[=<>] )\d[\p{L}\p{N}.]*|(?<![\p{L}\p{N}_$.])\d+(?=_[A-Z])/gu

export function redactPlan(plan: string, sql: string): string {
  return redactUnwritten(plan, sql, LITERALS_OF_PLAN)
}

function redactUnwritten(text: string, sql: string, literals: RegExp): string {
  const isWritten = searchReleased([sql])
  return text.replace(literals, (literal) => {
    if (!literal.startsWith("'")) return isWritten(literal) ? literal : '***'
    const value = literal.slice(1).replace(/'$/, '').replaceAll("''", "'")
    const parts = /^\{.*\}$/.test(value) ? value.split(/[{},"]+/) : [value] // an array, which was a list
    return parts.every((part) => isWritten(part)) ? literal : "'***'"
  })
}
