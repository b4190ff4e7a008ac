// Picks the suggestions that fit the typed letters best. The editor asks for the list at each key, and
// scoring and drawing the thousands of tables of a large schema would take too long.

import type { Suggestion, SuggestionKind } from './suggestion-writer'

const MOST = 100
const MOST_UNTYPED = 5_000
const WORDS: ReadonlySet<SuggestionKind> = new Set(['keyword', 'function', 'type'])

/**
 * Sorts the suggestions by fit: first names that equal or begin with the typed letters, then keywords, types
 * and functions that do, and last the names that only contain the letters.
 */
export function bestMatches(
  suggestions: readonly Suggestion[],
  typed: string,
  { mayBeAnyName = false } = {},
): readonly Suggestion[] {
  if (typed === '') return suggestions.slice(0, MOST_UNTYPED)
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
  // The user may be typing a name that we do not know, so names that merely contain its letters are not
  // offered.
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
