import { expect, test } from 'vitest'
import { matchGlobalBinding, matchesBinding, selectTabIndex, type KeyPress } from './match-chord'

/** "Ctrl+Shift+} BracketRight": what the event says, then the physical key. */
function press(text: string): KeyPress {
  const [keys = '', code = ''] = text.split(' ')
  const [, held = '', key = ''] = /^((?:[A-Z][a-z]+\+)*)(.+)$/.exec(keys) ?? []
  const holds = (name: string) => held.includes(`${name}+`)
  return {
    key: key === 'Space' ? ' ' : key,
    code,
    metaKey: holds('Meta'),
    ctrlKey: holds('Ctrl'),
    shiftKey: holds('Shift'),
    altKey: holds('Alt'),
  }
}

test.each([
  ['Ctrl+k KeyK', 'palette'],
  ['Meta+Ctrl+K KeyK', 'palette'], // with caps lock
  ['Ctrl+Shift+K KeyK', undefined],
  ['Ctrl+Enter Enter', 'runQuery'], // not the OpenSearch console's
  ['Ctrl+/ Slash', 'cheatSheet'],
  ['Ctrl+Shift+} BracketRight', 'nextTab'],
  ['Ctrl+Shift+}', undefined],
  ['Ctrl+к KeyR', 'refresh'], // a keyboard without Latin letters
  ['Ctrl+v KeyK', undefined], // another order of the Latin ones
  ['k KeyK', undefined],
])('%s gives the command %s', (text, id) => {
  expect(matchGlobalBinding(press(text), false)?.id).toBe(id)
})

test.each([
  ['Meta+k KeyK', 'palette'],
  ['Meta+Shift+H KeyH', 'history'],
  ['Ctrl+k KeyK', undefined], // deletes to the end of the line
  ['Meta+Ctrl+k KeyK', undefined],
])('on a Mac %s gives the command %s', (text, id) => {
  expect(matchGlobalBinding(press(text), true)?.id).toBe(id)
})

test.each([
  ['Alt+Ω KeyZ', 'wordWrap'],
  ['Ctrl++ NumpadAdd', 'fontBigger'],
  ['Ctrl+- NumpadSubtract', 'fontSmaller'],
  ['Ctrl+Shift+F KeyF', 'formatSql'], // its second chord
  ['Space Space', 'gridCellDetail'],
] as const)('%s means %s', (text, id) => {
  expect(matchesBinding(press(text), id, false)).toBe(true)
})

test.each([
  ['Ctrl+1 Digit1', 0],
  ['Meta+" Digit3', 2], // where the digits need Shift
  ['Ctrl+9', 8],
  ['Ctrl+0 Digit0', undefined],
  ['Ctrl+Shift+1 Digit1', undefined],
  ['1 Digit1', undefined],
])('%s asks for tab %s', (text, index) => {
  expect(selectTabIndex(press(text), false)).toBe(index)
})
