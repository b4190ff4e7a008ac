// The words that the OpenSearch editors offer: first the fields of what is searched, then the language's own.

export type OsEditorLanguage = 'json' | 'sql'

export interface OsCompletion {
  readonly label: string
  readonly isField: boolean
}

/** A field that is called like a keyword is offered once, as a field. */
export function osCompletions(
  language: OsEditorLanguage,
  fields: readonly string[],
): readonly OsCompletion[] {
  const own = new Set(fields)
  return [
    ...Array.from(own, (label) => ({ label, isField: true })),
    ...KEYWORDS[language]
      .filter((word) => !own.has(word))
      .map((label) => ({ label, isField: false })),
  ]
}

const DSL_KEYWORDS =
  'query bool must must_not should filter match match_all match_phrase multi_match term terms range exists ' +
  'prefix wildcard query_string simple_query_string nested aggs date_histogram histogram avg sum min max ' +
  'cardinality size from sort order _source track_total_hits search_after highlight gte lte gt lt'

const SQL_KEYWORDS =
  'SELECT,FROM,WHERE,GROUP BY,ORDER BY,LIMIT,OFFSET,HAVING,AND,OR,NOT,LIKE,IN,BETWEEN,IS NULL,IS NOT NULL,' +
  'COUNT,AVG,SUM,MIN,MAX,DISTINCT,AS,SHOW TABLES LIKE,DESCRIBE TABLES LIKE,MATCH,MATCH_PHRASE,QUERY'

export const KEYWORDS: Readonly<Record<OsEditorLanguage, readonly string[]>> = {
  json: DSL_KEYWORDS.split(' '),
  sql: SQL_KEYWORDS.split(','),
}
