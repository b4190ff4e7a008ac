/*
 * Checks that showHiddenText marks what could mislead a reader and leaves an ordinary statement as
 * it is.
 */
import { expect, test } from 'vitest'
import { showHiddenText } from './show-hidden-text'

test('a statement cannot hide its end, or show its parts in another order', () => {
  const shown = showHiddenText(`DELETE FROM t WHERE old /*\u202e*/${'\n'.repeat(300)}OR true`)
  expect(shown).toBe('DELETE FROM t WHERE old /*⟨U+202E⟩*/ ⟨…⟩\nOR true')
  // Hebrew letters, an empty line and an indent are all normal and must come back unchanged.
  const plain = "SELECT 1\n\n  FROM t WHERE name = 'שלום'"
  expect(showHiddenText(plain)).toBe(plain)
})
