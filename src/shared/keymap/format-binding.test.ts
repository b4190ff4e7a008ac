import { expect, test } from 'vitest'
import { cheatSheetSections } from './cheat-sheet-sections'
import { formatBinding, formatKeys } from './format-binding'
import { KEYMAP } from './keymap'

test.each([
  ['runQueryAll', '⌘⇧⏎', 'Ctrl+Shift+Enter'],
  ['safeRun', '⌘⌥⏎', 'Ctrl+Alt+Enter'],
  ['nextTab', '⌘⇧]', 'Ctrl+Shift+]'],
  ['formatSql', '⌘I', 'Ctrl+I'],
  ['closeFullPage', 'Esc', 'Esc'],
  ['gridNextCell', 'Tab / ⇧Tab', 'Tab / Shift+Tab'],
  ['resultCycle', '⌥← / ⌥→', 'Alt+← / Alt+→'],
  ['gridMove', '↑ ↓ ← →', '↑ ↓ ← →'],
] as const)('%s is written %s, or %s', (id, onMac, elsewhere) => {
  expect([formatBinding(id, true), formatBinding(id, false)]).toEqual([onMac, elsewhere])
})

test('modifiers are named once and in order, and the last glyph is the key', () => {
  expect(formatKeys('⇧⌃⌘K ⇧ ⌘⏎', false)).toBe('Ctrl+Shift+K ⇧ Ctrl+Enter')
})

test('the cheat sheet finds labels, categories and keys', () => {
  const found = (search: string) =>
    cheatSheetSections(search, false).flatMap(({ items }) => items.map(({ id }) => id))
  expect(found(' ')).toHaveLength(KEYMAP.length)
  expect(found('DRY run')).toEqual(['safeRun'])
  expect(found('ctrl+shift+s')).toEqual(['saveFileAs'])
  expect(found('grid')).toContain('resultCycle')
  expect(found('no such key')).toEqual([])
})
