// Which suggestions are worth the editor's scoring and drawing? A large schema has thousands of tables, and
// the list is asked for again with each key.

import type { Suggestion } from './suggestion-writer'

const MOST = 100

/** Those that begin with what was typed, then those that hold it, then those that hold its letters. */
export function bestMatches(
  suggestions: readonly Suggestion[],
  typed: string,
): readonly Suggestion[] {
  if (typed === '') return suggestions
  const letters = typed.toLowerCase()
  const ranks: [Suggestion[], Suggestion[], Suggestion[], Suggestion[]] = [[], [], [], []]
  for (const suggestion of suggestions) {
    const name = (suggestion.name ?? suggestion.label).toLowerCase()
    const at = name.indexOf(letters)
    if (at === 0) ranks[name === letters ? 0 : 1].push(suggestion)
    else if (at > 0) ranks[2].push(suggestion)
    else if (hasLettersInOrder(name, letters)) ranks[3].push(suggestion)
  }
  return ranks.flat().slice(0, MOST)
}

function hasLettersInOrder(name: string, letters: string): boolean {
  let at = 0
  for (const letter of letters) {
    at = name.indexOf(letter, at) + 1
    if (at === 0) return false
  }
  return true
}
