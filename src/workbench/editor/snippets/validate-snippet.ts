/*
 * Holds the limits for a snippet's name, prefix and body, checked in a fixed order, so that of
 * several faults the earliest in that order is reported.
 */
import type { Snippet } from './snippet'

/** The first thing that is wrong with a snippet, for the user; null when nothing is. */
export function validateSnippet({ name, prefix, body }: Snippet): string | null {
  const called = prefix.trim()
  if (!name.trim()) return 'Name is required'
  if (!called) return 'Prefix is required'
  if (/\W/.test(called)) return 'Prefix can only use letters, digits and _'
  if (called.length > 40) return 'Prefix is too long'
  if (!body.trim()) return 'Body is required'
  if (body.length > 50_000) return 'Body is too long'
  if (hasOpenPlaceholder(body)) {
    return String.raw`Unclosed ${'$'}{…} placeholder (escape a literal $ as \$)`
  }
  return null
}

function hasOpenPlaceholder(body: string): boolean {
  let depth = 0
  // An escape is matched as a pair, so its second character is not counted: `${1:a\}` ends at
  // depth 1 and is open. A brace at depth 0 is ignored, or it would cancel a later opening.
  for (const [part] of body.matchAll(/\\[^]|\$\{|\}/g)) {
    if (part === '${') depth++
    else if (part === '}' && depth > 0) depth--
  }
  return depth > 0
}
