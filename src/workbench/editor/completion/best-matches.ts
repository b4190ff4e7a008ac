// Which suggestions are worth the editor's scoring and drawing? A large schema has thousands of tables, and
// the list is asked for again with each key.

import type { Suggestion, SuggestionKind } from './suggestion-writer'

const MOST = 100
const WORDS: ReadonlySet<SuggestionKind> = new Set(['keyword', 'function', 'type'])

/**
 * Names before keywords and functions, and each by how it fits: what is called just so, what begins with the
 * letters, and only then the names that hold them. Words of the language are only meant by their beginning.
 */
export function bestMatches(
  suggestions: readonly Suggestion[],
  typed: string,
  { mayBeAnyName = false } = {},
): readonly Suggestion[] {
  if (typed === '') return suggestions
  const letters = typed.toLowerCase()
  const ranks: Suggestion[][] = [[], [], [], [], [], []]
  for (const suggestion of suggestions) {
    const name = (suggestion.name ?? suggestion.label).toLowerCase()
    const isWord = WORDS.has(suggestion.kind)
    const at = name.indexOf(letters)
    if (at === 0) ranks[(isWord ? 2 : 0) + (name === letters ? 0 : 1)]!.push(suggestion)
    else if (isWord) continue
    else if (at > 0) ranks[4]!.push(suggestion)
    else if (hasLettersInOrder(name, letters)) ranks[5]!.push(suggestion)
  }
  // A name that we do not know must not become one that only has its letters.
  return (mayBeAnyName ? ranks.slice(0, 4) : ranks).flat().slice(0, MOST)
}

function hasLettersInOrder(name: string, letters: string): boolean {
  let at = 0
  for (const letter of letters) {
    at = name.indexOf(letter, at) + 1
    if (at === 0) return false
  }
  return true
}
