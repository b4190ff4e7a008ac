// The body of a new search. The search view tells by it whether the user has written one.

export const DEFAULT_BODY = `{
  "query": { "match_all": {} },
  "size": 50
}
`
