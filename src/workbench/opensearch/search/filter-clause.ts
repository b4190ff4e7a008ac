// Narrows a query to a value that was chosen in the field list.

import type { MappingLeaf } from '../documents/mapping-leaves'

/**
 * Returns the query_string text that finds the documents with this value. Some of the searched indexes may map the
 * field as a text with a keyword field below it, and others as a keyword itself, which has none.
 */
export function filterClause(leaf: MappingLeaf | undefined, path: string, value: string): string {
  const keyword = leaf?.keyword ?? null
  const phrase = `"${value.replace(/["\\]/g, '\\$&')}"`
  const isMixed = leaf != null && leaf.conflicts !== null
  if (keyword !== null && isMixed) {
    const [own, beside] = [escapedName(path), escapedName(keyword)]
    return `(${beside}:${phrase} OR (${own}:${phrase} AND NOT _exists_:${beside}))`
  }
  return `${escapedName(leaf?.type === 'text' && keyword !== null ? keyword : path)}:${phrase}`
}

/** Escapes the name of a field. A blank would otherwise end it, and the first word be searched for in every field. */
function escapedName(field: string): string {
  return field.replace(/[\s!():^[\]"{}~*?\\/]|^[+-]/g, '\\$&')
}

/** Adds a clause to the query. AND binds closer than a blank or OR, so a query with those is put in brackets. */
export function withFilter(query: string, clause: string): string {
  const text = query.trim()
  if (text === '') return clause
  return `${isChainOfAnds(text) ? text : `(${text})`} AND ${clause}`
}

function isChainOfAnds(query: string): boolean {
  let outline = ''
  let depth = 0
  // A quote or bracket that never closes reaches to the end.
  for (const [part] of query.matchAll(
    /"(?:\\.|[^"\\])*"?|\[[^\]]*\]?|\{[^}]*\}?|\\.|[()]|[^"[{\\()]+|\\/g,
  )) {
    if (part === ')') depth--
    if (depth === 0) outline += /^["[{\\(]/.test(part) ? 'x' : part === ')' ? '' : part
    if (part === '(') depth++
  }
  return depth === 0 && /^(?:NOT )?\S+(?: AND (?:NOT )?\S+)*$/.test(outline)
}
