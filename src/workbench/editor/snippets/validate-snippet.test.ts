/*
 * Checks each refusal of `validateSnippet` by spoiling one field of a valid snippet, then the
 * bodies that look wrong but are allowed, and last the built-in snippets themselves.
 */
import { expect, test } from 'vitest'
import { BUILTIN_SNIPPETS } from './builtin-snippets'
import type { Snippet } from './snippet'
import { validateSnippet } from './validate-snippet'

const snippet: Snippet = { name: 'Rows', prefix: 'sel', description: '', body: 'SELECT ${1:a}' }

// The two long values are one character past their limits. In the last row the brace is escaped,
// so it closes nothing.
test.each<[Partial<Snippet>, string]>([
  [{ name: ' ' }, 'Name is required'],
  [{ prefix: '' }, 'Prefix is required'],
  [{ prefix: 'a-b' }, 'letters, digits and _'],
  [{ prefix: 'a'.repeat(41) }, 'Prefix is too long'],
  [{ body: '\n' }, 'Body is required'],
  [{ body: 'a'.repeat(50_001) }, 'Body is too long'],
  [{ body: String.raw`${'$'}{1:a\}` }, 'Unclosed ${…} placeholder'],
])('%j is refused', (fault, words) => {
  expect(validateSnippet({ ...snippet, ...fault })).toContain(words)
})

// A spare brace is plain text, and an escaped `$` opens no place. The nested places go to depth 2
// and back to 0.
test.each(['SELECT ${1:a} }', String.raw`SELECT '\${'`, '${1:a ${2:b}}'])('%s is fine', (body) => {
  expect(validateSnippet({ ...snippet, body })).toBeNull()
})

test('the built-in snippets are valid and each has a prefix of its own', () => {
  expect(BUILTIN_SNIPPETS.map(validateSnippet).filter(Boolean)).toEqual([])
  // The panel uses these prefixes as React keys, which must differ.
  expect(new Set(BUILTIN_SNIPPETS.map(({ prefix }) => prefix)).size).toBe(BUILTIN_SNIPPETS.length)
})
