// The query after a value of the field list was chosen.

import type { MappingLeaf } from '../documents/mapping-leaves'

/** What finds the documents with this value, in query_string syntax. */
export function filterClause(leaf: MappingLeaf | undefined, path: string, value: string): string {
  const field = (leaf?.type === 'text' && leaf.keyword) || path
  // A blank in a name would otherwise end it, and the first word be searched for in every field.
  const name = field.replace(/[\s!():^[\]"{}~*?\\/]|^[+-]/g, '\\$&')
  return `${name}:"${value.replace(/["\\]/g, '\\$&')}"`
}

/** The query, narrowed. AND binds closer than a blank or OR, so a query with those is put in brackets. */
export function withFilter(query: string, clause: string): string {
  const text = query.trim()
  if (text === '') return clause
  return `${isChainOfAnds(text) ? text : `(${text})`} AND ${clause}`
}

function isChainOfAnds(query: string): boolean {
  let outline = ''
  let depth = 0
  // One that never closes reaches to the end.
  for (const [part] of query.matchAll(
    /"(?:\\.|[^"\\])*"?|\[[^\]]*\]?|\{[^}]*\}?|\\.|[()]|[^"[{\\()]+|\\/g,
  )) {
    if (part === ')') depth--
    if (depth === 0) outline += /^["[{\\(]/.test(part) ? 'x' : part === ')' ? '' : part
    if (part === '(') depth++
  }
  return depth === 0 && /^(?:NOT )?\S+(?: AND (?:NOT )?\S+)*$/.test(outline)
}
