import { expect, test } from 'vitest'
import { closePane, moveTab, NO_SPLIT, noteActive, prune, type PaneLayout } from './pane-layout'
import { applyLayout, parseLayout, serializeLayout } from './stored-layout'

const ids = ['a', 'b', 'c', 'd']

function split(right: string, shown: string, focus: PaneLayout['focus'] = 'secondary') {
  const [primaryActive = null, secondaryActive = null] = shown
  return { secondary: [...right], primaryActive, secondaryActive, focus }
}

/** "ab*|c*d!": a b on the left, c d on the right; * is shown, ! has the focus. */
function draw(layout: PaneLayout, all = ids): string {
  const right = layout.secondary ?? []
  const side = (tabs: readonly string[], shown: string | null, pane: PaneLayout['focus']) =>
    tabs.map((id) => id + (id === shown ? '*' : '')).join('') + (layout.focus === pane ? '!' : '')
  const left = side(
    all.filter((id) => !right.includes(id)),
    layout.primaryActive,
    'primary',
  )
  return layout.secondary ? `${left}|${side(right, layout.secondaryActive, 'secondary')}` : left
}

test.each([
  ['the shown tab goes right', moveTab(split('d', 'ad'), ids, 'a', 'secondary'), 'b*c|da*!'],
  ['to a place on the right', moveTab(split('cd', 'ad'), ids, 'b', 'secondary', 1), 'a*|cb*d!'],
  ['within the right', moveTab(split('bcd', 'ab'), ids, 'd', 'secondary', 0), 'a*|d*bc!'],
  ['the shown one comes back', moveTab(split('cd', 'ad'), ids, 'd', 'primary'), 'abd*!|c*'],
  ['the last one comes back', moveTab(split('d', 'ad'), ids, 'd', 'primary'), 'abcd*!'],
  ['the only one on the left', moveTab(split('bcd', 'ab'), ids, 'a', 'secondary'), 'a*|b*cd!'],
  ['another becomes active', noteActive(split('cd', 'ac'), ids, 'b'), 'ab*!|c*d'],
  ['the pane is closed', closePane(split('cd', 'ad'), ids), 'abcd*!'],
])('%s', (_, layout, expected) => expect(draw(layout)).toBe(expected))

test('closed tabs leave their pane, and an empty pane goes', () => {
  const layout = split('cd', 'ad', 'primary')
  expect(draw(prune(layout, ['a', 'b', 'c']), ['a', 'b', 'c'])).toBe('a*b!|c')
  expect(prune(layout, ['a', 'c', 'd'])).toBe(layout)
  expect(draw(prune(layout, ['a', 'b']), ['a', 'b'])).toBe('a*b!')
  expect(draw(prune(layout, ['c', 'd']), ['c', 'd'])).toBe('cd!')
})

test('a layout comes back for tabs with new ids', () => {
  const stored = serializeLayout(split('db', 'ab'), ids)
  const next = ['1', '2', '3', '4']
  const restored = applyLayout(parseLayout(JSON.parse(JSON.stringify(stored)))!, next, '3')
  expect(draw(restored, next)).toBe('13*|42*!')

  expect(serializeLayout(split('d', 'ad'), ['a', 'b', 'c'])).toBeNull() // d cannot be stored
  expect(serializeLayout(split('cd', 'ac'), ['c', 'd'])).toBeNull() // nothing would be left of it
})

test.each([
  ['no list', { secondary: 'x' }, null],
  ['a negative place', { secondary: [-1] }, null],
  ['the rest is unreadable', { secondary: [2], secondaryActive: 'x', focus: 7 }, 'a*bd!|c*'],
  ['places that are gone', { secondary: [1, 9], secondaryActive: 9 }, 'a*cd!|b*'],
  ['every tab on the right', { secondary: [0, 1, 2, 3] }, 'abcd!'],
])('stored: %s', (_, value, expected) => {
  const stored = parseLayout(value)
  expect(stored && draw(applyLayout(stored, ids, 'a'))).toBe(expected)
})

test('nothing to change gives the same layout', () => {
  expect(closePane(NO_SPLIT, ids)).toBe(NO_SPLIT)
  expect(moveTab(NO_SPLIT, ids, 'gone', 'secondary')).toBe(NO_SPLIT)
  expect(moveTab(NO_SPLIT, ids, 'a', 'primary')).toBe(NO_SPLIT)
})
