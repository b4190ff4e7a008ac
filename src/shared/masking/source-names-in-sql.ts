// Which column does an alias stand for? Some servers do not say, so the names are read in the statement itself.
// That finds `password AS p`, and not what was computed.

import type { QueryResult } from '../results/query-result'

export function withSourceNames<Result extends Pick<QueryResult, 'columns'>>(
  sql: string,
  result: Result,
): Result {
  const sources = new Map<string, string>()
  for (const [, source, alias] of sql.matchAll(ALIASED)) sources.set(alias!, source!)
  const columns = result.columns.map((column) => {
    const sourceName = sources.get(column.name)
    return sourceName === undefined ? column : { ...column, sourceName }
  })
  return { ...result, columns }
}

const ALIASED = /\b(?!(?:select|distinct|as)\b)(\w+)["`]?\s+(?=(?:as\s+)?["`]?(\w+))/gi
