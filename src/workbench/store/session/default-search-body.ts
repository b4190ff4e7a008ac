// The body of a new search. The search view compares with it to see whether the user has written one.

export const DEFAULT_BODY = `{
  "query": { "match_all": {} },
  "size": 50
}
`
