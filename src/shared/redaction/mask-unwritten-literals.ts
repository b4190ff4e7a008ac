// Masks the texts and numbers of a query plan that do not stand in the statement. For a row that is found by its key,
// and for a subquery, a server writes the stored values into the conditions of the plan.

import { searchReleased } from './search-released'

const LITERALS = /'(?:[^'\\]|''|\\[^])*(?:'|$)|(?<![\p{L}\p{N}_$.])\d[\p{L}\p{N}.]*/gu

export function maskUnwrittenLiterals(conditions: string, sql: string): string {
  const isWritten = searchReleased([sql])
  return conditions.replace(LITERALS, (literal) => {
    if (!literal.startsWith("'")) return isWritten(literal) ? literal : '***'
    const text = literal.slice(1).replace(/'$/, '').replaceAll("''", "'")
    const parts = /^\{.*\}$/.test(text) ? text.split(/[{},"]+/) : [text] // an array, which was a list
    return parts.every((part) => isWritten(part)) ? literal : "'***'"
  })
}
